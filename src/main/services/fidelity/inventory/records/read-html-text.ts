const TAG = /<!--|<(\/?)([a-z][a-z\d]*)\b[^<>]*>/gi;
const COMMENT_END = "-->";
const UNSEEN_ELEMENTS: ReadonlySet<string> = new Set(["head", "style", "script", "title", "template"]);
/** Mails begin with words that only a list of mails shows. */
const UNSEEN_STYLE = /display\s*:\s*none|visibility\s*:\s*hidden|(?:opacity|max-height)\s*:\s*0(?![.\d])/i;
/** Words may go on behind them. */
const UNMARKED_ELEMENTS: ReadonlySet<string> = new Set(["span", "font", "u", "small", "big", "wbr"]);
const ELEMENTS_WITHOUT_END: ReadonlySet<string> = new Set(["br", "hr", "img", "input", "link", "meta"]);

/** What a page shows, with blanks between its elements. Characters that are written by name stay so. */
export function readHtmlText(html: string): string {
  const shown: string[] = [];
  let end = 0;
  let unseen: { readonly name: string; depth: number } | undefined;
  const tags = new RegExp(TAG);
  for (let tag = tags.exec(html); tag; tag = tags.exec(html)) {
    const [text, slash, name = ""] = tag;
    if (!unseen) shown.push(html.slice(end, tag.index));
    if (!UNMARKED_ELEMENTS.has(name.toLowerCase())) shown.push(" ");
    if (text === "<!--") {
      const close = html.indexOf(COMMENT_END, tag.index);
      tags.lastIndex = close === -1 ? html.length : close + COMMENT_END.length;
    } else if (unseen) {
      if (name.toLowerCase() === unseen.name) unseen.depth += slash ? -1 : 1;
      if (unseen.depth === 0) unseen = undefined;
    } else if (!slash && isUnseen(name.toLowerCase(), text)) unseen = { name: name.toLowerCase(), depth: 1 };
    end = tags.lastIndex;
  }
  if (!unseen) shown.push(html.slice(end));
  return shown.join("");
}

const isUnseen = (name: string, tag: string): boolean =>
  UNSEEN_ELEMENTS.has(name) ||
  (!ELEMENTS_WITHOUT_END.has(name) && !tag.endsWith("/>") && UNSEEN_STYLE.test(tag));
