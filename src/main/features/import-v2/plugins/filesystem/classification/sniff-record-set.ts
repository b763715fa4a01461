import { extensionOf } from "../walk/name-of.ts";
import type { PromoteTarget } from "./file-classification.ts";

interface Sniffer extends Pick<PromoteTarget, "datasource" | "sourceType"> {
  /** How sure it is when the first bytes are as they should be. */
  readonly confidence: PromoteTarget["confidence"];
  /** In what the first bytes say, read as Latin-1 without a byte-order mark. */
  readonly signature: RegExp;
}

const SNIFFERS: ReadonlyMap<string, Sniffer> = new Map([
  ["ics", { ...asFile("ics-calendar"), signature: /^BEGIN:VCALENDAR/ }],
  ["vcf", { ...asFile("vcf-contacts"), signature: /^BEGIN:VCARD/i }],
  ["mbox", { ...asFile("mbox"), signature: /^From / }],
  ["enex", { ...asFile("evernote"), signature: /<en-export[\s>]/ }],
  ["edn", { ...asFile("roam-research"), signature: /^\s*#datascript\/DB\b/ }],
  ["pst", { ...asFile("outlook-pst"), sourceType: "archive", signature: /^!BDN/ }],
  [
    "sqlite",
    // Any program may keep its data so.
    {
      datasource: "apple-notes",
      sourceType: "archive",
      confidence: "likely",
      signature: /^SQLite format 3\0/,
    },
  ],
]);

export const RECORD_SET_CANDIDATE_EXTENSIONS: ReadonlySet<string> = new Set(SNIFFERS.keys());

/** Which importer could read the records in a file, if that is what the file holds. */
export function sniffRecordSet(filename: string, headBytes?: Uint8Array): PromoteTarget | undefined {
  const sniffer = SNIFFERS.get(extensionOf(filename));
  if (!sniffer) return undefined;
  const { signature, ...target } = sniffer;
  if (!headBytes) return { ...target, confidence: "possible", method: "extension" };
  const head = Buffer.from(headBytes)
    .toString("latin1")
    .replace(/^\xEF\xBB\xBF/, "");
  return signature.test(head) ? { ...target, method: "signature" } : undefined;
}

function asFile(datasource: string) {
  return { datasource, sourceType: "file", confidence: "certain" } as const;
}
