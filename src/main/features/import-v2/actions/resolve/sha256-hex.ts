/** Takes the digest on another thread: a large file would hold up the main one. */
export async function sha256Hex(bytes: Uint8Array): Promise<string> {
  const digest = await crypto.subtle.digest("SHA-256", bytes as Uint8Array<ArrayBuffer>);
  return Buffer.from(digest).toString("hex");
}

export const HASH_PREFIX_LENGTH = 16;
