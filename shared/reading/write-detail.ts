import { isToldByEvent } from "../calendar/calendar-event.ts";
import { isContactLine, writeContactLine } from "../contacts/contact-line.ts";
import { parseRecord } from "../values.ts";

/** Only metadata with one of these are worth parsing. */
export const DETAIL_TYPES = ["contact-detail", "calendar-details"] as const;
const HAS_DETAIL = new RegExp(`"blockType":"(?:${DETAIL_TYPES.join("|")})"`);

/**
 * Of what importers keep for programs as well, the text for people: a line of a contact's card says what it is. Empty for
 * what only programs need, and for what an appointment tells already. Nothing for any other text.
 */
export function writeDetail(text: string, metadataJson: string | null | undefined): string | undefined {
  const metadata = metadataJson && HAS_DETAIL.test(metadataJson) ? parseRecord(metadataJson) : undefined;
  if (!metadata) return undefined;
  if (isContactLine(metadata)) return writeContactLine(metadata);
  return isToldByEvent(text, metadata) ? "" : undefined;
}
