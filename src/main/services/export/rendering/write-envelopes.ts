import { isRecord, parseRecord } from "../../../../../shared/values.ts";
import type { DocumentRow } from "../working-database/rows.ts";

const ENVELOPE = /"blockType":"email-envelope"/;

/** The envelope of a mail only repeats its title. It tells who wrote to whom instead, and when. */
export function* writeEnvelopes(
  rows: Iterable<DocumentRow>,
  toText = (lines: readonly string[]) => lines.join("\n"),
): Generator<DocumentRow> {
  for (const row of rows) {
    const lines = row.metadata && ENVELOPE.test(row.metadata) ? describeEnvelope(row.metadata) : [];
    yield lines.length > 0 ? { ...row, content: toText(lines), transformed_content: null } : row;
  }
}

function describeEnvelope(metadata: string): string[] {
  const { envelope } = parseRecord(metadata) ?? {};
  if (!isRecord(envelope)) return [];
  const { from, from_name: name, to, cc, date } = envelope;
  const time = new Date(String(date));
  const entries = {
    From: name && name !== from ? `${name} <${from}>` : from,
    To: Array.isArray(to) && to.join(", "),
    Cc: Array.isArray(cc) && cc.join(", "),
    Date: Number.isNaN(time.getTime()) ? undefined : time.toUTCString(),
  };
  return Object.entries(entries).flatMap(([label, value]) => (value ? `${label}: ${value}` : []));
}
