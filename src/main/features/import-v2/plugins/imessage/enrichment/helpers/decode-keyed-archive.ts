import { readPropertyList, withoutBytes } from "../../../../../../libs/property-list.ts";
import { resolveNSKeyedArchiver } from "../keyed-archive.ts";

export interface KeyedArchiveInput {
  readonly rowid: number;
  readonly guid: string;
  readonly filename?: string;
  readonly type: "user_info";
  /** In Base64. */
  readonly data: string;
}

export interface KeyedArchiveResult {
  readonly rowid: number;
  readonly error?: string;
  readonly [field: string]: unknown;
}

/** Some of what belongs to attachments is a plain property list instead of an archive. */
export function decodeKeyedArchive({ rowid, data }: KeyedArchiveInput): KeyedArchiveResult {
  const list = readPropertyList(Buffer.from(data, "base64"));
  if (!list) return { rowid, error: "It is no property list" };
  return { ...withoutBytes(resolveNSKeyedArchiver(list) ?? list), rowid };
}
