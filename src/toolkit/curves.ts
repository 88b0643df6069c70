/** Maps the course of time (0 to 1) to the course of a movement, which may overshoot on its way to 1. */
export type Curve = (time: number) => number;

export const linear: Curve = (time) => time;

/** The curve that CSS calls `cubic-bezier(x1, y1, x2, y2)`; both x lie between 0 and 1. */
export function cubicBezier(x1: number, y1: number, x2: number, y2: number): Curve {
  return (time) => {
    if (time <= 0) return 0;
    if (time >= 1) return 1;
    // x grows with the parameter all the way, so halving the interval always closes in on it.
    let low = 0;
    let high = 1;
    let parameter = time;
    for (let step = 0; step < 24; step++) {
      const x = coordinate(parameter, x1, x2);
      if (Math.abs(x - time) < 1e-6) break;
      if (x < time) low = parameter;
      else high = parameter;
      parameter = (low + high) / 2;
    }
    return coordinate(parameter, y1, y2);
  };
}

function coordinate(parameter: number, first: number, second: number): number {
  const rest = 1 - parameter;
  return 3 * first * parameter * rest * rest + 3 * second * parameter * parameter * rest + parameter ** 3;
}

/** At its fastest from the first moment on. */
export const decelerate: Curve = (time) => 1 - (1 - time) ** 3;
export const easeOut: Curve = cubicBezier(0, 0, 0.58, 1);
export const easeInOut: Curve = cubicBezier(0.42, 0, 0.58, 1);
