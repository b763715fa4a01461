/** As deep as browsers go. No mail is written deeper, except to bring down its reader. */
const MAX_DEPTH = 512;

const TAG = /<(\/?)([a-z][a-z0-9]*)/gi;

/** They hold nothing, or none of their like, and often nobody closes them. */
const NOT_NESTING = new Set(
  (
    "a area base body br button caption col colgroup dd dt embed frame head hr html img input li link meta nobr " +
    "option p param source tbody td tfoot th thead tr track wbr"
  ).split(" "),
);
const FORMATTING = new Set("b big code em font i s small strike strong tt u".split(" "));
const INLINE = new Set(
  "abbr bdi bdo cite del dfn ins kbd label mark q samp span sub sup time var".split(" "),
);

/** HTML in which every tag below the deepest level is a mere line break. */
export function limitNesting(html: string): string {
  const open: string[] = [];
  return html.replace(TAG, (tag, slash: string, written: string) => {
    const name = written.toLowerCase();
    if (NOT_NESTING.has(name)) return tag;
    if (slash) {
      close(name, open);
      return tag;
    }
    if (open.length >= MAX_DEPTH) return "<br";
    open.push(name);
    return tag;
  });
}

/** As a browser does it: an end tag may also end nothing, or what was left open inside. */
function close(name: string, open: string[]): void {
  for (let index = open.length - 1; index >= 0; index -= 1) {
    const candidate = open[index]!;
    if (candidate === name) {
      open.splice(index, FORMATTING.has(name) ? 1 : open.length - index);
      return;
    }
    if (candidate === "table") return;
    if (INLINE.has(name) && !INLINE.has(candidate) && !FORMATTING.has(candidate)) return;
  }
}
