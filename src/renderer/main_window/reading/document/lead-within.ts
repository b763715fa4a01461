import { type AnnotatedText, attributesOf } from "../../../../../shared/reading/annotated-text.ts";
import { addressAround } from "../../content/links/internal-address.ts";

/** Has links to headings of the same note lead there. They need the number of the text that they stand in. */
export function leadWithin(read: AnnotatedText, ownId: number): AnnotatedText {
  const marks = read.marks.map((mark) => {
    const attributes = attributesOf(mark);
    const [, heading] = (mark.type === "link" && /^#(.+)$/s.exec(String(attributes.url))) || [];
    return heading ? { ...mark, attributes: { ...attributes, url: addressAround(ownId, heading) } } : mark;
  });
  return { ...read, marks };
}
