const FENCE = /^\s*(?:`{3,}|~{3,})/;

/** Cuts the text of a mail at its blank lines, but never within a fenced block of code. There is always a paragraph. */
export function splitContentIntoParagraphs(text: string): string[] {
  if (!text.trim()) return [""];
  const paragraphs: string[] = [];
  let lines: string[] = [];
  let isFenced = false;
  const endParagraph = () => {
    if (lines.length > 0) paragraphs.push(lines.join("\n"));
    lines = [];
  };
  for (const line of text.split("\n")) {
    if (FENCE.test(line)) isFenced = !isFenced;
    if (isFenced || line.trim()) lines.push(line);
    else endParagraph();
  }
  endParagraph();
  return paragraphs;
}
