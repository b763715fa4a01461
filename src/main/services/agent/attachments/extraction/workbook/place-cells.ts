const TAG = /<(row|c)(?=[\s/>])([^>]*)/g;
const PLACE = /\sr=["']([A-Z]*)(\d+)/i;

/** Not every program says where a cell stands: it comes behind the one before, and its row below the one before. */
export function placeCells(sheet: string): string {
  let row = 0;
  let column = "";
  return sheet.replace(TAG, (tag, name: string, attributes: string) => {
    const [, letters, number] = PLACE.exec(attributes) ?? [];
    if (name === "row" || number) {
      row = number ? Number(number) : row + 1;
      column = letters ?? "";
      return tag;
    }
    column = columnAfter(column);
    return `<c r="${column}${row}"${attributes}`;
  });
}

/** "B" after "A", and "AA" after "Z". */
function columnAfter(column: string): string {
  if (column === "") return "A";
  const before = column.slice(0, -1);
  if (column.endsWith("Z")) return `${columnAfter(before)}A`;
  return before + String.fromCharCode(column.charCodeAt(before.length) + 1);
}
