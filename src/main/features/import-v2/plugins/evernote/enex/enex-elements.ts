import type { EnexExportAttributes } from "./enex-note.ts";

type Attributes = Readonly<Record<string, string>>;

/** An element of an export with all that it holds. */
export interface EnexElement {
  readonly name: string;
  readonly attributes: Attributes;
  readonly text: string[];
  readonly children: EnexElement[];
}

export interface EnexElementHandlers<Attachment> {
  /** A piece of an attachment's bytes, in base64. They are kept nowhere else. */
  readonly onPayload: (base64: string) => void;
  /** The end of an attachment. Only now is all known of it. */
  readonly onResource: (resource: EnexElement) => Attachment;
  readonly onNote: (note: EnexElement, attachments: Attachment[]) => void;
}

type Role = "note" | "content" | "resource" | "task" | "payload" | "markup" | "other";

interface OpenElement extends EnexElement {
  readonly role: Role;
}

interface OpenNote<Attachment> {
  readonly element: EnexElement;
  readonly attachments: Attachment[];
}

/** Cuts the elements that an XML parser finds in an export into notes and attachments. */
export class EnexElements<Attachment> {
  readonly exportAttributes: EnexExportAttributes = {};
  hasTasks = false;
  readonly #handlers: EnexElementHandlers<Attachment>;
  #open: OpenElement[] = [];
  #notes: OpenNote<Attachment>[] = [];

  constructor(handlers: EnexElementHandlers<Attachment>) {
    this.#handlers = handlers;
  }

  /** The note that is being read. */
  get note(): EnexElement | undefined {
    return this.#notes.at(-1)?.element;
  }

  /** Forgets what is open. */
  reset(): void {
    this.#open = [];
    this.#notes = [];
  }

  open(name: string, attributes: Attributes): void {
    const parent = this.#open.at(-1);
    const role = roleOf(name, parent?.role);
    const element = { name, attributes, text: [], children: [], role };
    if (role === "markup") {
      // The body stays a text, even where its markup isn't kept apart from the export's.
      parent!.text.push(toMarkup(name, attributes));
      // After some damage an attachment can get here, of any size.
      this.#open.push(name === "data" ? element : { ...element, text: parent!.text });
      return;
    }
    this.#open.push(element);
    if (name === "en-export") Object.assign(this.exportAttributes, readExportAttributes(attributes));
    if (role === "note") this.#notes.push({ element, attachments: [] });
    if (role === "task") this.hasTasks = true;
  }

  text(text: string): void {
    const element = this.#open.at(-1);
    if (element?.role === "payload") this.#handlers.onPayload(text);
    else element?.text.push(element.role === "markup" ? escapeMarkup(text) : text);
  }

  close(): void {
    const element = this.#open.pop();
    const parent = this.#open.at(-1);
    if (element?.role === "note") {
      const { attachments } = this.#notes.pop()!;
      this.#handlers.onNote(element, attachments);
    } else if (element?.role === "resource") {
      this.#notes.at(-1)!.attachments.push(this.#handlers.onResource(element));
    } else if (element?.role === "markup") {
      parent!.text.push(`</${element.name}>`);
    } else if (element && this.note) {
      parent!.children.push(element);
    }
  }
}

function roleOf(name: string, parent: Role | undefined): Role {
  if (parent === "content" || parent === "markup") return "markup";
  if (name === "note") return "note";
  if (parent === "note" && (name === "content" || name === "resource" || name === "task")) return name;
  return parent === "resource" && name === "data" ? "payload" : "other";
}

function readExportAttributes(attributes: Attributes): EnexExportAttributes {
  const { "export-date": exportDate, application, version } = attributes;
  return {
    ...(exportDate !== undefined && { exportDate }),
    ...(application !== undefined && { application }),
    ...(version !== undefined && { version }),
  };
}

function toMarkup(name: string, attributes: Attributes): string {
  const written = Object.entries(attributes).map(
    ([key, value]) => ` ${key}="${escapeMarkup(value).replaceAll('"', "&quot;")}"`,
  );
  return `<${name}${written.join("")}>`;
}

const escapeMarkup = (text: string): string => text.replaceAll("&", "&amp;").replaceAll("<", "&lt;");
