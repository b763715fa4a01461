const FORMULA_ALONE = /<c(\s[^>]*)><f[^>]*>([^<]+)<\/f>(?:<v\s*\/>|<v><\/v>)?<\/c>/g;
const TYPE = /\st="(\w+)"/;
const ERROR = /(<c(?=\s)[^>]*\st=)"e"/g;
const TIME = /(<c(?=\s)[^>]*\st="d"[^>]*><v>[^<]*T[\d:.]+)(?=<)/g;

/** The cells of a sheet, such that the library leaves out none and knows no time zone. */
export function completeCells(xml: string): string {
  return xml
    .replace(FORMULA_ALONE, (cell, attributes: string, formula: string) => {
      const [, type] = TYPE.exec(attributes) ?? [];
      // Programs that can't calculate leave that to Excel. A text may be empty.
      return type === "str" ? cell : `<c${attributes.replace(TYPE, "")} t="str"><v>=${formula}</v></c>`;
    })
    .replace(ERROR, '$1"str"')
    .replace(TIME, "$1Z");
}
