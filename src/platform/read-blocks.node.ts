/**
 * Memory for what connections read.
 *
 * Fresh memory for every piece costs several times as much as all the rest of a large download, and the process keeps
 * most of it for good. So each connection reads into blocks. Readers borrow pieces of a block, and it is used again
 * once all of them have been given back. A reader that wants to keep a piece just never gives it back.
 */
export class ReadBlocks {
  #block = openBlock(FIRST_BLOCK);

  /** The memory that the next read may fill. */
  room(): Uint8Array {
    const full = this.#block;
    if (full.memory.length - full.used >= SMALLEST_READ) return full.memory.subarray(full.used);
    this.#block = spares.pop() ?? openBlock(BLOCK);
    this.#block.before = full;
    // Nothing is ever lent of answers without a body: a connection that brings only such would keep all its blocks.
    if (full.before) full.before.before = null;
    return this.#block.memory;
  }

  /** The first `size` bytes of that room, now that they were read. */
  take(size: number): Uint8Array {
    const { memory, used } = this.#block;
    this.#block.used += size;
    return memory.subarray(used, used + size);
  }
}

/**
 * Notes that a reader borrows a piece of a body. What lies between the pieces, such as their lengths, is never lent.
 */
export function lend(piece: Uint8Array): void {
  const block = blocks.get(piece.buffer);
  if (!block) return;
  block.lent += piece.length;
  let { before } = block;
  block.before = null;
  while (before) {
    const earlier: Block | null = before.before;
    before.before = null;
    before.isRead = true;
    keepIfUnused(before);
    before = earlier;
  }
}

/** Gives a piece back: its bytes may change from now on. */
export function giveBack(piece: Uint8Array): void {
  const block = blocks.get(piece.buffer);
  if (!block) return;
  block.lent -= piece.length;
  keepIfUnused(block);
}

const SMALLEST_READ = 64 * 1024;
/** The size of a connection's first block: most connections never need more. */
const FIRST_BLOCK = SMALLEST_READ;
const BLOCK = 1024 * 1024;
const MOST_SPARES = 8;

interface Block {
  readonly memory: Uint8Array;
  used: number;
  lent: number;
  /** Whether nothing more will be lent of it. */
  isRead: boolean;
  /** The connection's earlier block, of which nothing more is lent once something of this block is. */
  before: Block | null;
}

const blocks = new WeakMap<ArrayBufferLike, Block>();
const spares: Block[] = [];

function openBlock(size: number): Block {
  const block = { memory: Buffer.allocUnsafeSlow(size), used: 0, lent: 0, isRead: false, before: null };
  blocks.set(block.memory.buffer, block);
  return block;
}

function keepIfUnused(block: Block): void {
  if (!block.isRead || block.lent > 0 || block.memory.length < BLOCK || spares.length >= MOST_SPARES) return;
  block.used = 0;
  block.isRead = false;
  spares.push(block);
}
