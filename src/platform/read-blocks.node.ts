/**
 * Memory for what connections read.
 *
 * Fresh memory for every piece costs several times as much as all the rest of a large download. So each
 * connection reads into blocks, and a block is used again once all that was read into it has been given back.
 * Whoever keeps a piece just never gives it back.
 */
export class ReadBlocks {
  #block = openBlock(FIRST_BLOCK);

  /** Where the next read may put its bytes. */
  room(): Uint8Array {
    const { memory, used } = this.#block;
    if (memory.length - used >= SMALLEST_READ) return memory.subarray(used);
    this.#block.isFull = true;
    keepIfUnused(this.#block);
    this.#block = spares.pop() ?? openBlock(BLOCK);
    return this.#block.memory;
  }

  /** The first `size` bytes of that room, now that they were read. */
  take(size: number): Uint8Array {
    const { memory, used } = this.#block;
    this.#block.used += size;
    return memory.subarray(used, used + size);
  }
}

/** Gives a piece back; it must not be looked at any more. */
export function giveBack(piece: Uint8Array): void {
  const block = blocks.get(piece.buffer);
  if (!block) return;
  block.returned += piece.length;
  keepIfUnused(block);
}

const SMALLEST_READ = 64 * 1024;
/** Most connections never need more. */
const FIRST_BLOCK = SMALLEST_READ;
const BLOCK = 1024 * 1024;
const MOST_SPARES = 8;

interface Block {
  readonly memory: Uint8Array;
  used: number;
  returned: number;
  /** Its connection has gone on to another one. */
  isFull: boolean;
}

const blocks = new WeakMap<ArrayBufferLike, Block>();
const spares: Block[] = [];

function openBlock(size: number): Block {
  const block = { memory: Buffer.allocUnsafeSlow(size), used: 0, returned: 0, isFull: false };
  blocks.set(block.memory.buffer, block);
  return block;
}

function keepIfUnused(block: Block): void {
  const isUnused = block.isFull && block.returned === block.used;
  if (!isUnused || block.memory.length < BLOCK || spares.length >= MOST_SPARES) return;
  block.used = 0;
  block.returned = 0;
  block.isFull = false;
  spares.push(block);
}
