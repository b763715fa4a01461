import { readMail } from "../../../../../shared/reading/mail.ts";
import { writePerson } from "../../../../../shared/reading/write-person.ts";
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
  const { sender, address, recipients, date } = readMail(envelope);
  // Who is handed an exported mail learns no more than those who got it.
  const known = recipients.filter(({ label }) => label !== "Bcc");
  return [
    `From: ${writePerson(sender, address)}`,
    ...known.map(({ label, names }) => `${label}: ${names.join(", ")}`),
    ...(date === null ? [] : [`Date: ${new Date(date).toUTCString()}`]),
  ];
}
