import { isToldByEvent } from "../calendar/calendar-event.ts";
import { isContactLine, writeContactLine } from "../contacts/contact-line.ts";

type Fields = Readonly<Record<string, unknown>>;

/**
 * Of what importers keep for programs as well, the text for people: a line of a contact's card says what it is. Empty for
 * what only programs need, and for what an appointment tells already. Nothing for any other text.
 */
export function writeDetail(text: string, metadata: Fields): string | undefined {
  if (isContactLine(metadata)) return writeContactLine(metadata);
  return isToldByEvent(text, metadata) ? "" : undefined;
}
