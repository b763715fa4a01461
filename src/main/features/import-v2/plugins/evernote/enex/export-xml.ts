import { SAXParser } from "sax";
import type { EnexElements } from "./enex-elements.ts";
import type { ParsePoint } from "./parse-position.ts";
import type { ExportPart } from "./read-export-parts.ts";

/** What surrounds the notes, for a parser that begins in the middle. */
const SURROUNDINGS = "<en-export>";

type Elements = Pick<EnexElements<unknown>, "note" | "open" | "text" | "close" | "reset">;
type ReportError = (message: string, place: ParsePoint | undefined) => void;

/** Reads the XML of an export. After a damaged place it goes on with the next note. */
export class ExportXml {
  readonly #elements: Elements;
  readonly #reportError: ReportError;
  readonly #tracksPositions: boolean;
  /** Where the parser began. */
  #start: ParsePoint = { line: 1, column: 1, offset: 0 };
  #xml: SAXParser;

  constructor(elements: Elements, reportError: ReportError, tracksPositions: boolean) {
    this.#elements = elements;
    this.#reportError = reportError;
    this.#tracksPositions = tracksPositions;
    this.#xml = this.#createXml();
  }

  write({ bytes, beginsNote }: ExportPart): void {
    if (beginsNote && this.#elements.note) {
      this.#reportError("The note breaks off", this.#place);
      this.#startAnew();
    }
    this.#xml.write(bytes);
  }

  close(): void {
    if (this.#elements.note) this.#reportError("The file breaks off within the note", this.#place);
    else this.#xml.close();
  }

  #startAnew(): void {
    const { line, column, offset } = this.#place ?? this.#start;
    this.#start = { line, column: column - SURROUNDINGS.length, offset: offset - SURROUNDINGS.length };
    this.#elements.reset();
    this.#xml = this.#createXml();
    this.#xml.write(SURROUNDINGS);
  }

  get #place(): ParsePoint | undefined {
    if (!this.#tracksPositions) return undefined;
    const { line, column, position } = this.#xml;
    return {
      line: this.#start.line + line,
      column: column + (line === 0 ? this.#start.column : 1),
      offset: this.#start.offset + position,
    };
  }

  #createXml(): SAXParser {
    // Exports that were joined to one file are read one after the other.
    const xml = new SAXParser(true, { position: this.#tracksPositions, multipleDocuments: true });
    xml.onerror = ({ message }) => {
      // The place stands in further lines of the message.
      this.#reportError(message.split("\n", 1)[0]!, this.#place);
      xml.resume();
    };
    xml.onopentag = ({ name, attributes }) => this.#elements.open(name, attributes);
    xml.onclosetag = () => this.#elements.close();
    xml.ontext = (text) => this.#elements.text(text);
    xml.oncdata = xml.ontext;
    return xml;
  }
}
