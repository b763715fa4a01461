import { type FileHandle, open, stat } from "node:fs/promises";
import { hasErrorCode } from "../../../../libs/has-error-code.ts";

const PIECE_BYTES = 1024 * 1024;

/** False when one of them is missing. */
export async function haveSameSize(one: string, other: string): Promise<boolean> {
  try {
    return (await stat(one)).size === (await stat(other)).size;
  } catch (error) {
    if (hasErrorCode(error, "ENOENT")) return false;
    throw error;
  }
}

/** Reads two files up to the first difference. */
export async function haveSameBytes(one: string, other: string): Promise<boolean> {
  if (!(await haveSameSize(one, other))) return false;
  await using first = await open(one);
  await using second = await open(other);
  const { size } = await first.stat();
  const [piece, otherPiece] = [1, 2].map(() => Buffer.allocUnsafe(Math.min(size, PIECE_BYTES)));
  for (let position = 0; position < size; position += PIECE_BYTES) {
    const read = await readPiece(first, piece!, position);
    if (!read.equals(await readPiece(second, otherPiece!, position))) return false;
  }
  return true;
}

/** Some systems hand out less than there is. */
async function readPiece(file: FileHandle, piece: Buffer, position: number): Promise<Buffer> {
  let length = 0;
  for (let bytesRead = -1; bytesRead !== 0 && length < piece.length; length += bytesRead) {
    ({ bytesRead } = await file.read(piece, length, piece.length - length, position + length));
  }
  return piece.subarray(0, length);
}
