import { decodeQuotedPrintable, mapCharsetToEncoding } from "../../shared/decode-quoted-printable.ts";

/** A value goes on in the next line after "=", or after a line break and a space. */
const QUOTED_LINE =
  /^([\w-]+;[^:\n]*QUOTED-PRINTABLE[^:\n]*):((?:.*(?:=\n(?!(?:BEGIN|END):)|\n[ \t]))*.*)$/gim;

/** Calendars of version 1.0 write texts with umlauts or several lines as "Caf=C3=A9". */
export function decodeQuotedLines(component: string): string {
  return component.replace(QUOTED_LINE, (_, head: string, value: string) => {
    const [, charset] = /;CHARSET="?([^;"]+)/i.exec(head) ?? [];
    // What is encoded is meant as it stands, also before an "n".
    const joined = value.replace(/=\n|\n[ \t]|=$/g, "").replace(/=5C/gi, "=5C=5C");
    const text = decodeQuotedPrintable(joined, mapCharsetToEncoding(charset));
    // For the parser, each parameter has a name.
    const named = head.replace(/;(?=QUOTED-PRINTABLE)/i, ";ENCODING=");
    return `${named}:${text.replace(/[\r\n\u2028\u2029]/g, "\\n")}`;
  });
}
