import { listCellFormats } from "./show-leading-zeros.ts";

/** 31 December 9999. */
const LAST_DAY_OF_EXCEL = 2_958_465;
const STYLED_NUMBER = /(<c(?=\s)[^>]*?)\ss="(\d+)"(?=[^>]*>(?:\s*<f[^>]*>(?:[^<]*<\/f>)?)?\s*<v>([^<]*))/g;

/** Leaves out styles that the workbook doesn't have, and those that would make a day of a phone number. */
export function dropStyles(sheet: string, styles: string): string {
  const { length } = listCellFormats(styles);
  return sheet.replace(STYLED_NUMBER, (tag, unstyled: string, style: string, number: string) => {
    const canBeDay = Math.abs(Number(number)) <= LAST_DAY_OF_EXCEL;
    return canBeDay && Number(style) < length ? tag : unstyled;
  });
}
