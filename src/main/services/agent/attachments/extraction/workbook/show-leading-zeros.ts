const FORMAT = /<numFmt\s[^>]*numFmtId="(\d+)"[^>]*formatCode="(0{2,})"/g;
const CELL_STYLES = /<cellXfs[\s>].*?<\/cellXfs>/s;
const STYLE = /<xf(?=[\s/>])(?:[^>]*\snumFmtId="(\d+)")?/g;
const NUMBER = /<c(\s(?:[^>]*\s)?s="(\d+)"[^>]*)><v>(\d+)<\/v>/g;
const NUMBER_TYPE = /\st="n"/;

/** A postal code such as "01067" is a number in a workbook, and the style of its cell tells how many digits it has. */
export function showLeadingZeros(sheet: string, styles: string): string {
  const formats = new Map(Array.from(styles.matchAll(FORMAT), ([, id, zeros = ""]) => [id, zeros.length]));
  if (formats.size === 0) return sheet;
  const lengths = listCellFormats(styles).map((format) => formats.get(format));
  return sheet.replace(NUMBER, (cell, attributes: string, style: string, digits: string) => {
    const length = lengths[Number(style)];
    const plain = attributes.replace(NUMBER_TYPE, "");
    if (length === undefined || /\st="/.test(plain)) return cell;
    return `<c${plain} t="str"><v>${digits.padStart(length, "0")}</v>`;
  });
}

/** The format of each style that cells can have, by its id. */
export function listCellFormats(styles: string): (string | undefined)[] {
  const [cellStyles = ""] = CELL_STYLES.exec(styles) ?? [];
  return Array.from(cellStyles.matchAll(STYLE), ([, format]) => format);
}
