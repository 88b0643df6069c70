/*
 * Synthesises a short melody from a name: the letters are folded into a seed, which fixes the base
 * pitch, the rests and the notes. Two beats a second are mixed into one float buffer, which is
 * then written as 16-bit samples behind a 44-byte WAV header.
 */
import { rnd } from "./brush.ts";

const RATE = 16_000;
/** Any of these sound well together. */
const NOTES = [0, 2, 4, 7, 9, 12, 14, 16];

/** A few soft plucked notes, the same for the same name, as a WAV file. */
export function tune(name: string, seconds: number): Uint8Array {
  const next = rnd([...name].reduce((sum, letter) => sum * 31 + letter.charCodeAt(0), 7));
  const base = 196 * 2 ** (Math.floor(next() * 6) / 12);
  const samples = new Float32Array(RATE * seconds);
  for (let beat = 0; beat < seconds * 2; beat++) {
    // Every fourth beat sounds and draws no number for a rest, so reordering this test would
    // change every tune.
    if (beat % 4 !== 0 && next() < 0.35) continue;
    const pitch = base * 2 ** (NOTES[Math.floor(next() * NOTES.length)]! / 12);
    const start = (beat * RATE) / 2;
    // A note rings on to the end of the buffer, so later notes add to it and the sum is clamped
    // when written.
    for (let i = start; i < samples.length; i++) {
      const time = (i - start) / RATE;
      const wave = Math.sin(2 * Math.PI * pitch * time) + 0.3 * Math.sin(4 * Math.PI * pitch * time);
      // The last factor fades the note in over 5 ms, 80 samples, which avoids a click.
      samples[i]! += 0.16 * wave * Math.exp(-2.6 * time) * Math.min(time * 200, 1);
    }
  }
  const bytes = new DataView(new ArrayBuffer(44 + samples.length * 2));
  const text = (at: number, letters: string) => {
    for (const [i, letter] of [...letters].entries()) bytes.setUint8(at + i, letter.charCodeAt(0));
  };
  text(0, "RIFF");
  bytes.setUint32(4, bytes.byteLength - 8, true);
  text(8, "WAVEfmt ");
  bytes.setUint32(16, 16, true);
  // Plain samples, one channel, 16 bits.
  bytes.setUint16(20, 1, true);
  bytes.setUint16(22, 1, true);
  bytes.setUint32(24, RATE, true);
  bytes.setUint32(28, RATE * 2, true);
  bytes.setUint16(32, 2, true);
  bytes.setUint16(34, 16, true);
  text(36, "data");
  bytes.setUint32(40, samples.length * 2, true);
  for (const [i, sample] of samples.entries())
    bytes.setInt16(44 + i * 2, Math.max(-1, Math.min(sample, 1)) * 32_000, true);
  return new Uint8Array(bytes.buffer);
}
