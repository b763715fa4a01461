import type { PSTFile, PSTMessage } from "pst-extractor";
import type { PSTDescriptorItem } from "pst-extractor/dist/PSTDescriptorItem.class.js";
import type { PSTTableItem } from "pst-extractor/dist/PSTTableItem.class.js";
import { decodeText } from "./decode-text.ts";
import { decompressRtf } from "./decompress-rtf.ts";
import {
  DATE_PROPERTIES,
  type DateProperty,
  FLAG_PROPERTIES,
  type FlagProperty,
  type PropertyNumber,
  TEXT_PROPERTIES,
  type TextProperty,
} from "./property-numbers.ts";

/** What the reader knows of an item but shows to its own classes only. */
interface ItemParts {
  readonly pstFile: PSTFile;
  readonly pstTableItems: ReadonlyMap<number, PSTTableItem> | null;
  /** Where what doesn't fit into the item lies. */
  readonly localDescriptorItems: ReadonlyMap<number, PSTDescriptorItem> | null;
}

type DatedItem = Pick<PSTMessage, "getDateItem">;

interface Value {
  readonly type: number;
  readonly bytes: Buffer;
}

const UNICODE_TEXT = 0x1f;
const BINARY = 0x102;
/** Lies elsewhere in the archive. The property tells only where. */
const OBJECT = 0xd;
const NOTHING: Value = { type: BINARY, bytes: Buffer.alloc(0) };

const BODY_TEXT = 0x1000;
const BODY_RTF = 0x1009;
const BODY_HTML = 0x1013;
const ATTACHED_FILE = 0x3701;
const INTERNET_CODE_PAGE = 0x3fde;
const MESSAGE_CODE_PAGE = 0x3ffd;

/**
 * The properties of an item or an attachment. The reader's own ways to them know too few code pages, and give an empty text for one that
 * lies in a damaged part of the archive. These throw.
 */
export class ItemProperties {
  readonly #item: DatedItem;
  readonly #parts: ItemParts;

  constructor(item: DatedItem) {
    this.#item = item;
    this.#parts = item as unknown as ItemParts;
  }

  text(name: TextProperty): string {
    for (const property of TEXT_PROPERTIES[name] as readonly PropertyNumber[]) {
      const { type, bytes } = this.#read(this.#numberOf(property));
      const text = type === BINARY ? bytes.toString("hex") : this.#decode({ type, bytes }, MESSAGE_CODE_PAGE);
      if (text) return text;
    }
    return "";
  }

  time(name: DateProperty): Date | null {
    const time = this.#item.getDateItem(this.#numberOf(DATE_PROPERTIES[name]));
    return time && Number.isFinite(time.getTime()) ? time : null;
  }

  flag(name: FlagProperty): boolean | undefined {
    const property = this.#parts.pstTableItems?.get(this.#numberOf(FLAG_PROPERTIES[name]));
    return property && Boolean(property.entryValueReference);
  }

  readBody(format: "text" | "html" | "rtf"): string {
    if (format === "rtf") return decompressRtf(this.#read(BODY_RTF).bytes);
    return format === "text"
      ? this.#decode(this.#read(BODY_TEXT), MESSAGE_CODE_PAGE)
      : this.#decode(this.#read(BODY_HTML), INTERNET_CODE_PAGE);
  }

  /** Nothing when there is none. */
  readFile(): Buffer | undefined {
    const file = this.#read(ATTACHED_FILE);
    return file === NOTHING ? undefined : file.bytes;
  }

  #numberOf(property: PropertyNumber): number {
    if (typeof property === "number") return property;
    const [set, name] = property;
    return this.#parts.pstFile.getNameToIdMapItem(name, set);
  }

  #decode({ type, bytes }: Value, codePageProperty: number): string {
    const text =
      type === UNICODE_TEXT ? bytes.toString("utf16le") : decodeText(bytes, this.#codePage(codePageProperty));
    return text.replaceAll("\0", "");
  }

  /** An item may tell only one of the two. */
  #codePage(property: number): number | undefined {
    const { pstTableItems } = this.#parts;
    const codePage = [property, INTERNET_CODE_PAGE, MESSAGE_CODE_PAGE].find((each) =>
      pstTableItems?.has(each),
    );
    return codePage && pstTableItems?.get(codePage)?.entryValueReference;
  }

  #read(number: number): Value {
    const property = this.#parts.pstTableItems?.get(number);
    if (!property) return NOTHING;
    const { entryValueType: type, isExternalValueReference, entryValueReference, data } = property;
    if (!isExternalValueReference && type !== OBJECT) return { type, bytes: data };
    const reference = type === OBJECT ? data.readUInt32LE() : entryValueReference;
    const place = this.#parts.localDescriptorItems?.get(reference);
    if (!place) throw new Error(`The archive lacks property ${number} of the item`);
    return { type, bytes: place.getData() };
  }
}
