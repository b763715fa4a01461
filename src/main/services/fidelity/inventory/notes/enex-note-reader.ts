import { createHash, type Hash } from "node:crypto";
import { SAXParser } from "sax";

export interface EnexNote {
  readonly title?: string;
  readonly content: string;
  readonly created?: string;
  readonly updated?: string;
  readonly tags: readonly string[];
  /** Their titles. The content only says where they stand. */
  readonly tasks: readonly string[];
  /** By their names in the file, such as "source-url". */
  readonly attributes: ReadonlyMap<string, string>;
  readonly resources: readonly EnexResource[];
}

export interface EnexResource {
  readonly mimeType: string;
  readonly sizeBytes: number;
}

const ATTRIBUTES = "note/note-attributes/";
const UNKNOWN_TYPE = "unknown";

/** Reads an export piece by piece. Attachments are only measured: one alone may not fit into the memory. */
export class EnexNoteReader {
  /** Of the program that wrote the export. */
  version: string | undefined;
  readonly errors: string[] = [];
  readonly #xml = new SAXParser(true, { multipleDocuments: true });
  readonly #path: string[] = [];
  #place = "";
  #text: string[] = [];
  #note: NoteParts | undefined;
  #finished: EnexNote[] = [];

  constructor() {
    this.#xml.onopentag = ({ name, attributes }) => {
      if (name === "en-export") this.version = String(attributes.version ?? "");
      this.#open(name);
    };
    this.#xml.ontext = (text) => this.#addText(text);
    this.#xml.oncdata = (text) => this.#addText(text);
    this.#xml.onclosetag = () => this.#close();
    this.#xml.onerror = ({ message }) => {
      this.errors.push(message.split("\n", 1)[0]!);
      this.#xml.resume();
    };
  }

  async *read(chunks: AsyncIterable<string>): AsyncGenerator<EnexNote> {
    for await (const chunk of chunks) {
      this.#xml.write(chunk);
      yield* this.#finished.splice(0);
    }
    this.#xml.close();
    yield* this.#finished.splice(0);
  }

  #open(name: string): void {
    this.#path.push(name);
    this.#findPlace();
    // Markup that isn't wrapped up as it should be interrupts a text.
    if (NoteParts.has(this.#place)) this.#text = [];
    if (this.#place === "note") this.#note = new NoteParts();
    if (this.#place === "note/resource") this.#note?.startResource();
  }

  #addText(text: string): void {
    if (this.#place === "note/resource/data") this.#note?.measure(text);
    else if (NoteParts.has(this.#place)) this.#text.push(text);
  }

  #close(): void {
    if (this.#place === "note" && this.#note) {
      this.#finished.push(this.#note);
      this.#note = undefined;
    } else if (NoteParts.has(this.#place)) {
      this.#note?.take(this.#place, this.#text.splice(0).join(""));
    }
    this.#path.pop();
    this.#findPlace();
  }

  /** From the innermost note on: one that breaks off must not swallow those after it. */
  #findPlace(): void {
    this.#place = this.#path.slice(Math.max(0, this.#path.lastIndexOf("note"))).join("/");
  }
}

class NoteParts implements EnexNote {
  title?: string;
  content = "";
  created?: string;
  updated?: string;
  readonly tags: string[] = [];
  readonly tasks: string[] = [];
  readonly attributes = new Map<string, string>();
  readonly #resources: { mimeType: string; encodedChars: number; readonly hash: Hash }[] = [];

  static has(place: string): boolean {
    return TEXTS.has(place) || place.startsWith(ATTRIBUTES);
  }

  /** Each once. One without any data is no file. */
  get resources(): EnexResource[] {
    const resources = this.#resources
      .filter(({ encodedChars }) => encodedChars > 1)
      .map(({ mimeType, encodedChars, hash }) => {
        const sizeBytes = Math.floor((encodedChars * 3) / 4);
        return [hash.copy().digest("base64"), { mimeType, sizeBytes }] as const;
      });
    return [...new Map(resources).values()];
  }

  startResource(): void {
    this.#resources.push({ mimeType: UNKNOWN_TYPE, encodedChars: 0, hash: createHash("sha256") });
  }

  measure(data: string): void {
    const resource = this.#resources.at(-1)!;
    const encoded = data.replace(/[\s=]+/g, "");
    resource.encodedChars += encoded.length;
    resource.hash.update(encoded);
  }

  take(place: string, text: string): void {
    // A copy: a mere part of what was read would keep the whole piece of the file in memory.
    const value = Buffer.from(place === "note/content" ? text : text.trim()).toString();
    if (place === "note/tag") this.tags.push(value);
    else if (place === "note/task/title") this.tasks.push(value);
    else if (place === "note/resource/mime") this.#resources.at(-1)!.mimeType = value || UNKNOWN_TYPE;
    else if (place.startsWith(ATTRIBUTES)) this.attributes.set(place.slice(ATTRIBUTES.length), value);
    else this[place.slice("note/".length) as "title" | "content" | "created" | "updated"] = value;
  }
}

const TEXTS: ReadonlySet<string> = new Set([
  "note/title",
  "note/content",
  "note/created",
  "note/updated",
  "note/tag",
  "note/task/title",
  "note/resource/mime",
]);
