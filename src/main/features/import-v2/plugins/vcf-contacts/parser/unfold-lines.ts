import { malformedLine } from "./malformed-line.ts";
import type { VcfDiagnostic, VcfLogicalLine } from "./vcf-records.ts";

const IS_QUOTED_PRINTABLE = /^[^:]*;(?:ENCODING=)?"?QUOTED-PRINTABLE/i;
const IS_FRAME = /^(?:BEGIN|END):VCARD\s*$/i;

/** Puts together the lines that were cut because they were long. The text has line feeds alone. */
export function unfoldLines(text: string): { lines: VcfLogicalLine[]; diagnostics: VcfDiagnostic[] } {
  const diagnostics: VcfDiagnostic[] = [];
  const lines: VcfLogicalLine[] = [];
  let pieces: string[] = [];
  let firstLineNumber = 1;
  const finishLine = () => {
    if (pieces.length > 0) lines.push({ value: pieces.join(""), lineNumber: firstLineNumber });
  };
  for (const [index, line] of text.split("\n").entries()) {
    const last = pieces.at(-1);
    const isFolded = /^[ \t]/.test(line);
    if (last?.endsWith("=") && IS_QUOTED_PRINTABLE.test(pieces[0]!) && !IS_FRAME.test(line)) {
      pieces[pieces.length - 1] = last.slice(0, -1);
      pieces.push(line);
    } else if (last !== undefined && isFolded) {
      pieces.push(line.slice(1));
    } else {
      if (isFolded) {
        const message = "Continuation line encountered without a previous content line";
        diagnostics.push(malformedLine(message, { value: line, lineNumber: 1 }));
      }
      finishLine();
      pieces = [isFolded ? line.trimStart() : line];
      firstLineNumber = index + 1;
    }
  }
  finishLine();
  return { lines, diagnostics };
}
