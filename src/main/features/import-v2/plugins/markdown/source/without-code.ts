/** Behind the signs of the quotes and items around it. */
const FENCE = /^([ \t>]*(?:(?:[-+*]|\d{1,9}[.)])[ \t]+)*)(`{3,}(?=[^`]*$)|~{3,})/;
/** Behind a blank line, this makes code of a line, unless it belongs to an item or a footnote. */
const INDENT = /^(?: {4}|\t)/;
const ITEM = /^[ \t>]*(?:[-+*]|\d{1,9}[.)]|\[\^[^\]]+\]:)[ \t]/;
const MAY_HOLD_CODE = /[`~]|<!--|<pre|\n[ \t\r]*\n(?: {4}|\t)/i;
const UNREAD = /``[^\n]+?``|`[^`\n]+`|<!--.*?(?:-->|$)|(?<![^\n]) {0,3}<pre[\s>].*?(?:<\/pre>|$)/gis;

/**
 * The text with blanks in place of code and comments, so that nothing in them is taken for a heading, a link or a picture.
 * All else stays at its place.
 */
export function withoutCode(text: string): string {
  if (!MAY_HOLD_CODE.test(text)) return text;
  let fence = "";
  let isQuoted = false;
  let isInItem = false;
  let isBehindBlank = true;
  const lines = text.split("\n").map((line) => {
    if (isQuoted && !/^[ \t]*>/.test(line)) fence = "";
    if (fence) {
      const marks = line.replace(/^[ \t>]+/, "").trimEnd();
      if (marks.startsWith(fence) && marks === marks[0]!.repeat(marks.length)) fence = "";
      return toBlanks(line);
    }
    if (line.trim() === "") {
      isBehindBlank = true;
      return line;
    }
    if (isBehindBlank && !isInItem && INDENT.test(line)) return toBlanks(line);
    isInItem = ITEM.test(line) || (isInItem && !(isBehindBlank && /^\S/.test(line)));
    isBehindBlank = false;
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
