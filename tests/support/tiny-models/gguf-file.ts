/*
 * Builds a GGUF model file in memory and writes it in one go: header, metadata, descriptions of
 * the tensors, then their data. The descriptions hold offsets reckoned before the data is
 * appended, so both loops over the tensors must keep the same order and padding.
 */
import { writeFileSync } from "node:fs";

/** A number, text or flag of a model's description, as the file holds it. */
export interface GgufValue {
  readonly type: number;
  readonly bytes: Buffer;
}

export type GgufMetadata = Readonly<Record<string, GgufValue | readonly GgufValue[]>>;

export class Tensor {
  readonly name: string;
  readonly shape: readonly number[];
  readonly data: Float32Array<ArrayBuffer>;

  private constructor(name: string, shape: readonly number[]) {
    // "token_embd" becomes "token_embd.weight".
    this.name = `${name}.weight`;
    this.shape = shape;
    this.data = new Float32Array(shape.reduce((size, length) => size * length, 1));
  }

  static vector(name: string, length: number, valueAt: (index: number) => number = () => 1): Tensor {
    const tensor = new Tensor(name, [length]);
    tensor.data.forEach((_, index) => {
      tensor.data[index] = valueAt(index);
    });
    return tensor;
  }

  /** Full of zeros. */
  static matrix(name: string, columns: number, rows: number): Tensor {
    return new Tensor(name, [columns, rows]);
  }

  set(row: number, column: number, value: number): this {
    // Rows lie one after the other: with 4 columns, row 2 and column 1 give index 9.
    this.data[row * this.shape[0]! + column] = value;
    return this;
  }
}

const ALIGNMENT_BYTES = 32;
const VERSION = 3;
const LIST = 9;
const FLOAT_TENSOR = 0;

export const u32 = (value: number): GgufValue => ({ type: 4, bytes: bytesOf(Uint32Array.of(value)) });
export const i32 = (value: number): GgufValue => ({ type: 5, bytes: bytesOf(Int32Array.of(value)) });
export const f32 = (value: number): GgufValue => ({ type: 6, bytes: bytesOf(Float32Array.of(value)) });
export const yes: GgufValue = { type: 7, bytes: Buffer.of(1) };
/**
 * The length counts UTF-8 bytes, not characters.
 */
export const text = (value: string): GgufValue => ({
  type: 8,
  bytes: Buffer.concat([u64(Buffer.byteLength(value)), Buffer.from(value)]),
});

export function writeGgufFile(path: string, metadata: GgufMetadata, tensors: readonly Tensor[]): void {
  const entries = Object.entries(metadata);
  const parts = [Buffer.from("GGUF"), u32(VERSION).bytes, u64(tensors.length), u64(entries.length)];
  for (const [key, value] of entries) parts.push(text(key).bytes, Buffer.concat(typed(value)));
  let offset = 0;
  for (const { name, shape, data } of tensors) {
    parts.push(
      text(name).bytes,
      u32(shape.length).bytes,
      ...shape.map(u64),
      u32(FLOAT_TENSOR).bytes,
      u64(offset),
    );
    // Offsets count from the start of the data, not of the file. A tensor of 10 floats takes 40
    // bytes and 24 of padding, so the next begins at 64.
    offset += data.byteLength + padding(data.byteLength).length;
  }
  // Fills up everything so far, so that the data itself starts at a multiple of the alignment.
  parts.push(padding(Buffer.concat(parts).length));
  for (const { data } of tensors) parts.push(bytesOf(data), padding(data.byteLength));
  writeFileSync(path, Buffer.concat(parts));
}

function typed(value: GgufValue | readonly GgufValue[]): Buffer[] {
  if ("bytes" in value) return [u32(value.type).bytes, value.bytes];
  // The type is written once, taken from the first value: a list needs at least one value, and all
  // of the same type.
  return [u32(LIST).bytes, u32(value[0]!.type).bytes, u64(value.length), ...value.map(({ bytes }) => bytes)];
}

function u64(value: number): Buffer {
  return bytesOf(BigUint64Array.of(BigInt(value)));
}

function bytesOf({ buffer }: { readonly buffer: ArrayBuffer }): Buffer {
  // Takes the whole buffer below the array, so the array must span all of it.
  return Buffer.from(buffer);
}

function padding(length: number): Buffer {
  // The outer remainder turns a full 32 into 0: a length of 64 gets no padding.
  return Buffer.alloc((ALIGNMENT_BYTES - (length % ALIGNMENT_BYTES)) % ALIGNMENT_BYTES);
}
