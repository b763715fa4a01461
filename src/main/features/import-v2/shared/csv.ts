import { type Options as CsvParseOptions, type Parser, parse } from "csv-parse";
import { parse as parseSync } from "csv-parse/sync";
import { type Options as CsvStringifyOptions, type Stringifier, stringify } from "csv-stringify";
import { stringify as stringifySync } from "csv-stringify/sync";

export interface CsvReadOptions {
  /**
   * True: the first record names the columns. A list: these are the names, and the first record is data. False: records are
   * lists of cells.
   */
  readonly columns?: boolean | readonly string[];
  readonly bom?: boolean;
  readonly skipEmptyLines?: boolean;
  /** Accepts records with more or fewer fields than there are columns. */
  readonly relaxColumnCount?: boolean;
  /** Accepts quotes inside unquoted fields. */
  readonly relaxQuotes?: boolean;
  readonly trim?: boolean;
  readonly delimiter?: string;
  /** The character that starts a comment. */
  readonly comment?: string;
  /** A comment starts only at the start of a line. */
  readonly commentNoInfix?: boolean;
}

export interface CsvWriteOptions {
  readonly header?: boolean;
  /** Without it, only fields that need quotes get them. */
  readonly quoted?: "always";
  readonly delimiter?: string;
  readonly recordDelimiter?: string;
}

export type CsvRecord = Record<string, string>;

export function parseCsvSync<Row = CsvRecord>(text: string | Uint8Array, options?: CsvReadOptions): Row[] {
  return parseSync(text, readerSettings(options)) as Row[];
}

export function createCsvParser(options?: CsvReadOptions): Parser {
  return parse(readerSettings(options));
}

export function stringifyCsvSync(
  records: readonly object[],
  columns: readonly string[],
  options?: CsvWriteOptions,
): string {
  return stringifySync([...records], writerSettings(columns, options));
}

/** @uncalled For tables too large for one text. */
export function createCsvStringifier(columns: readonly string[], options?: CsvWriteOptions): Stringifier {
  return stringify(writerSettings(columns, options));
}

function readerSettings(options: CsvReadOptions = {}): CsvParseOptions {
  const { columns = true, comment, commentNoInfix } = options;
  return {
    columns: typeof columns === "boolean" ? columns : [...columns],
    bom: options.bom ?? true,
    skip_empty_lines: options.skipEmptyLines ?? true,
    relax_column_count: options.relaxColumnCount ?? false,
    relax_quotes: options.relaxQuotes ?? false,
    trim: options.trim ?? false,
    delimiter: options.delimiter ?? ",",
    ...(comment !== undefined && { comment }),
    ...(commentNoInfix !== undefined && { comment_no_infix: commentNoInfix }),
  };
}

function writerSettings(columns: readonly string[], options: CsvWriteOptions = {}): CsvStringifyOptions {
  const quotesAll = options.quoted === "always";
  return {
    columns: [...columns],
    header: options.header ?? true,
    quoted: quotesAll,
    quoted_empty: quotesAll,
    // Readers take any of these for the end of a record, whatever ends ours.
    quoted_match: /[\r\n]/,
    delimiter: options.delimiter ?? ",",
    record_delimiter: options.recordDelimiter ?? "\n",
  };
}
