import { ALLOWED_ELEMENTS } from "../enml/enml-vocabulary.ts";

const SECTION_START = "<![CDATA[";
const SECTION_END = "]]>";
/** To be written at such a place. */
export const CONTINUED_SECTION = `${SECTION_END}${SECTION_START}`;
/** How much of what follows an end tells what it ends. */
const FOLLOWING_LENGTH = 100;

/**
 * Some notes have a section within that of their body, as mails do that were clipped. To XML, the first end would end
 * both, and the rest of the body would be markup of the export.
 */
export class SectionEnds {
  #isWithinSection = false;

  /** The place of the last sign of the next end that only ends a section within one; the given end when there is none. */
  findInner(source: string | Buffer, from: number, end = source.length): number {
    for (let at = from; ; ) {
      const mark = this.#isWithinSection ? SECTION_END : SECTION_START;
      const found = source.indexOf(mark, at);
      if (found === -1 || found >= end) return end;
      at = found + mark.length;
      if (this.#isWithinSection && !endsOuterSection(source, at)) return at - 1;
      this.#isWithinSection = !this.#isWithinSection;
    }
  }
}

/** The text with the outer sections going on to their own ends. */
export function continueSections(text: string): string {
  const sections = new SectionEnds();
  const parts: string[] = [];
  for (let start = 0; start < text.length; ) {
    const end = sections.findInner(text, start);
    parts.push(text.slice(start, end));
    start = end;
  }
  return parts.join(CONTINUED_SECTION);
}

/** Behind the body of a note, no element of it can end. */
function endsOuterSection(source: string | Buffer, end: number): boolean {
  const following = source
    .slice(end, end + FOLLOWING_LENGTH)
    .toString()
    .trimStart();
  const [, closed] = /^<\/([\w-]+)/.exec(following) ?? [];
  if (closed !== undefined) return !ALLOWED_ELEMENTS.has(closed.toLowerCase());
  return following === "" || following.startsWith(SECTION_START);
}
