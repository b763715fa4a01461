import { createHash } from "node:crypto";
import type { VcfContact } from "./parser/vcf-records.ts";
import type { VcfSource, VcfSourceFile } from "./source/vcf-source.ts";

const HASH_LENGTH = 16;
const FILE_HASH_LENGTH = 8;

/** What a contact is called by its identifier, or else by all that its card says. */
export function buildContactStem(
  { uid, fingerprint }: VcfContact,
  { relativePath }: VcfSourceFile,
  sourceMode: VcfSource["sourceMode"],
): string {
  const file = sourceMode === "single_file" ? "" : `-${hashForSourceUid(relativePath)}`;
  const hash = fingerprint.slice(0, HASH_LENGTH);
  return uid
    ? `vcf-contact-uid-${normalizeForSourceUid(uid) || hash}${file}`
    : `vcf-contact-hash-${hash}${file}`;
}

function normalizeForSourceUid(uid: string): string {
  return uid
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "");
}

/** What tells apart contacts of several files that would be called the same. */
export function hashForSourceUid(text: string): string {
  return createHash("sha256").update(text).digest("hex").slice(0, FILE_HASH_LENGTH);
}
