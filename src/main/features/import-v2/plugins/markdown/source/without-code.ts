/** Behind the signs of the quotes and items around it. */
const FENCE = /^([ \t>]*(?:(?:[-+*]|\d{1,9}[.)])[ \t]+)*)(`{3,}(?=[^`]*$)|~{3,})/;
const UNREAD = /``[^\n]+?``|`[^`\n]+`|<!--.*?(?:-->|$)/gs;

/**
 * The text with blanks in place of code and comments, so that nothing in them is taken for a heading, a link or a picture.
 * All else stays at its place.
 */
export function withoutCode(text: string): string {
  if (!/[`~]|<!--/.test(text)) return text;
  let fence = "";
  let isQuoted = false;
  const lines = text.split("\n").map((line) => {
    if (isQuoted && !/^[ \t]*>/.test(line)) fence = "";
    if (fence) {
      const marks = line.replace(/^[ \t>]+/, "").trimEnd();
      if (marks.startsWith(fence) && marks === marks[0]!.repeat(marks.length)) fence = "";
      return toBlanks(line);
    }
    // The expression takes longer than all the rest.
    const mayBegin = line.includes("```") || line.includes("~~~");
    const [, prefix = "", marks = ""] = (mayBegin && FENCE.exec(line)) || [];
    fence = marks;
    isQuoted = prefix.includes(">");
    return marks ? toBlanks(line) : line;
  });
  return lines.join("\n").replace(UNREAD, toBlanks);
}

const toBlanks = (text: string): string =>
  text.includes("\n") ? text.replace(/[^\n]/g, " ") : " ".repeat(text.length);
