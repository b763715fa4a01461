import { isRecord } from "../../../../../shared/values.ts";

/** The result of a tool that hands out a file, without the file: as JSON it would be many times as long. */
export function omitRawBytes(result: unknown): unknown {
  if (!isRecord(result) || !Object.values(result).some(ArrayBuffer.isView)) return result;
  return Object.fromEntries(Object.entries(result).map(([name, member]) => [name, describeBytes(member)]));
}

function describeBytes(member: unknown): unknown {
  return ArrayBuffer.isView(member) ? { omitted: "raw bytes", bytes: member.byteLength } : member;
}
