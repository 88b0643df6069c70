import { ChangeNotifier } from "../../toolkit/change-notifier.ts";

/** A place on an outline, and the direction that leads away from it. */
export interface OutlinePoint {
  x: number;
  y: number;
  normalX: number;
  normalY: number;
}

/** The two methods of a canvas that draw an outline. */
interface Pen {
  moveTo(x: number, y: number): void;
  lineTo(x: number, y: number): void;
}

/** One spark. All of them live in a pool and are used again. */
export class NParticle {
  x = 0;
  y = 0;
  vx = 0;
  vy = 0;
  /** Seconds left. */
  life = 0;
  maxLife = 1;
  width = 1;
  colorIndex = 0;
  /** Whether it twinkles before it goes out. */
  special = false;
  active = false;
}

const POOL = 140;
/** The distance between the button and its fuse. */
export const FUSE_DISTANCE = 5;

/**
 * A fuse that burns around a button, and the sparks that fly off its tip.
 *
 * Nothing is created while it burns: every spark comes from a fixed pool, and is left out when that is empty.
 */
export class NParticleBurst extends ChangeNotifier {
  readonly pool: readonly NParticle[] = Array.from({ length: POOL }, () => new NParticle());
  /** How much of the outline has burnt, 0 to 1. */
  progress = 0;
  /** The size of the tip's glow, different in every frame. */
  flicker = 1;
  #live = 0;
  /** The fraction of a spark by which the last steps fell short: it counts for the next step. */
  #carry = 0;
  #outline: RoundedOutline | null = null;
  readonly #point: OutlinePoint = { x: 0, y: 0, normalX: 0, normalY: 0 };

  get live(): number {
    return this.#live;
  }

  /** 0 before the button's size is known. */
  get length(): number {
    return this.#outline?.length ?? 0;
  }

  ensureOutline(width: number, height: number, radius: number): void {
    if (this.#outline?.fits(width, height, radius)) return;
    this.#outline = width > 0 && height > 0 ? new RoundedOutline(width, height, radius) : null;
  }

  /** The same object every time. */
  pointAt(distance: number): OutlinePoint {
    this.#outline?.locate(distance, this.#point);
    return this.#point;
  }

  /** Traces a part of the fuse. */
  fuseTail(pen: Pen, from: number, to: number): void {
    const point = this.pointAt(from);
    pen.moveTo(point.x, point.y);
    for (let distance = from + 2; distance < to; distance += 2) {
      this.pointAt(distance);
      pen.lineTo(point.x, point.y);
    }
    this.pointAt(to);
    pen.lineTo(point.x, point.y);
  }

  /** Moves everything on by `seconds`; `rate` new sparks a second fly off the tip. */
  step(seconds: number, progress: number, rate: number): void {
    this.progress = progress;
    this.flicker = between(0.8, 1.25);
    if (rate > 0 && this.#outline) {
      const tip = this.pointAt(progress * this.length);
      const away = Math.atan2(tip.normalY, tip.normalX);
      this.#carry += seconds * rate;
      for (; this.#carry >= 1; this.#carry--) {
        this.#spawn(tip.x, tip.y, away + between(-1.2, 1.2), between(60, 220), between(0.25, 0.6));
      }
    }
    for (const spark of this.pool) if (spark.active) this.#move(spark, seconds);
    this.notify();
  }

  /** Throws 60 sparks at once from the end of the fuse. */
  explode(): void {
    if (!this.#outline) return;
    const end = this.pointAt(this.length);
    for (let i = 0; i < 60; i++) {
      this.#spawn(end.x, end.y, between(0, 2 * Math.PI), between(90, 320), between(0.35, 0.8));
    }
    this.notify();
  }

  setProgress(progress: number): void {
    this.progress = progress;
    this.notify();
  }

  clear(): void {
    for (const spark of this.pool) spark.active = false;
    this.#live = 0;
    this.#carry = 0;
    this.notify();
  }

  #move(spark: NParticle, seconds: number): void {
    spark.life -= seconds;
    if (spark.life <= 0) {
      spark.active = false;
      this.#live--;
      return;
    }
    spark.vx *= 1 - 1.6 * seconds;
    spark.vy = (spark.vy + 260 * seconds) * (1 - 0.6 * seconds);
    spark.x += spark.vx * seconds;
    spark.y += spark.vy * seconds;
  }

  #spawn(x: number, y: number, angle: number, speed: number, life: number): void {
    if (this.#live >= POOL) return;
    const spark = this.pool.find((candidate) => !candidate.active)!;
    spark.x = x;
    spark.y = y;
    spark.vx = speed * Math.cos(angle);
    spark.vy = speed * Math.sin(angle);
    spark.life = spark.maxLife = life;
    spark.width = between(0.8, 1.8);
    spark.colorIndex = Math.floor(between(0, 4));
    spark.special = Math.random() < 0.1;
    spark.active = true;
    this.#live++;
  }
}

/**
 * The fuse: a rounded rectangle around the button, from the middle of its upper edge clockwise. Lengths
 * along it are measured on its straight parts and quarter circles.
 */
class RoundedOutline {
  readonly length: number;
  readonly #width: number;
  readonly #height: number;
  readonly #radius: number;
  readonly #corner: number;

  constructor(width: number, height: number, radius: number) {
    this.#width = width;
    this.#height = height;
    this.#radius = radius;
    const [w, h] = [width + 2 * FUSE_DISTANCE, height + 2 * FUSE_DISTANCE];
    this.#corner = Math.min(radius, Math.min(w, h) / 2);
    this.length = 2 * (w + h) - 8 * this.#corner + 2 * Math.PI * this.#corner;
  }

  fits(width: number, height: number, radius: number): boolean {
    return width === this.#width && height === this.#height && radius === this.#radius;
  }

  locate(distance: number, point: OutlinePoint): void {
    const corner = this.#corner;
    const arc = (Math.PI / 2) * corner;
    const [w, h] = [this.#width + 2 * FUSE_DISTANCE, this.#height + 2 * FUSE_DISTANCE];
    // Seen from each side in turn, the outline is a half or whole edge and the corner after it.
    let left = Math.min(Math.max(distance, 0), this.length) + (w / 2 - corner);
    let side = 0;
    for (; side < 4; side++) {
      const whole = (side % 2 === 0 ? w : h) - 2 * corner + arc;
      if (left <= whole) break;
      left -= whole;
    }
    const edge = (side % 2 === 0 ? w : h) - 2 * corner;
    // Along the upper side x runs to the right; the other sides are the same, turned by quarters.
    const across = (side % 2 === 0 ? w : h) / 2;
    const up = (side % 2 === 0 ? h : w) / 2;
    let [x, y, normalX, normalY] = [left - edge / 2, -up, 0, -1];
    if (left > edge) {
      const angle = corner > 0 ? (left - edge) / corner : 0;
      [normalX, normalY] = [Math.sin(angle), -Math.cos(angle)];
      x = across - corner + corner * normalX;
      y = -up + corner + corner * normalY;
    }
    for (let turn = 0; turn < side % 4; turn++) {
      [x, y] = [-y, x];
      [normalX, normalY] = [-normalY, normalX];
    }
    point.x = x + this.#width / 2;
    point.y = y + this.#height / 2;
    point.normalX = normalX;
    point.normalY = normalY;
  }
}

function between(low: number, high: number): number {
  return low + (high - low) * Math.random();
}
