import { messageOf } from "../../../../../libs/message-of.ts";
import { decompress } from "../decompress.ts";
import { getProtoRoot } from "./note-schema.ts";

export interface NoteColor {
  readonly red: number;
  readonly green: number;
  readonly blue: number;
  readonly alpha: number;
}

/** How a stretch of a note's text looks. */
export interface NoteAttributeRun {
  /** In UTF-16 code units, as all lengths here. */
  readonly length: number;
  readonly paragraphStyle?: {
    readonly style?: number;
    readonly alignment?: number;
    readonly indent?: number;
    readonly todo?: { readonly todoUUID?: Uint8Array; readonly done?: boolean };
    /** Of a numbered list that doesn't begin with 1. */
    readonly startingItemNumber?: number;
    readonly blockQuoteLevel?: number;
  };
  readonly font?: { readonly name?: string; readonly pointSize?: number; readonly fontHints?: number };
  /** Its bits: 1 for bold, 2 for italic. */
  readonly fontHints?: number;
  readonly underline?: number;
  readonly strikethrough?: number;
  /** Below 0 for subscript. */
  readonly superscript?: number;
  readonly link?: string;
  readonly color?: NoteColor;
  readonly attachmentInfo?: { readonly attachmentIdentifier?: string; readonly typeUti?: string };
  /** The number of a highlight's colour. */
  readonly emphasis?: number;
}

export interface NoteDecodeResult {
  readonly plainText: string;
  readonly attributeRuns: readonly NoteAttributeRun[];
  readonly success: boolean;
  readonly error?: string;
}

interface StoredRun extends Omit<NoteAttributeRun, "length" | "color" | "attachmentInfo"> {
  readonly length?: number;
  readonly color?: Partial<NoteColor>;
  readonly attachmentInfo?: {
    readonly attachmentIdentifier?: string;
    readonly typeUTI?: string;
    readonly typeUti?: string;
  };
}

/** Far more than any note has. */
const MAX_NOTE_BYTES = 256 * 1024 * 1024;

const fail = (error: string): NoteDecodeResult => ({
  plainText: "",
  attributeRuns: [],
  success: false,
  error,
});

/** The text of a note and its formatting, from the bytes in which Notes stores both. */
export function decodeAppleNotesDataComplete(
  data: Uint8Array | null | undefined,
  isEncrypted: boolean,
): NoteDecodeResult {
  if (!data?.length) return fail("No data blob provided");
  if (isEncrypted) return fail("Note is encrypted (locked)");
  try {
    const bytes = decompress(data, MAX_NOTE_BYTES);
    return bytes ? decodeDocument(bytes) : fail("All decompression strategies failed");
  } catch (error) {
    return fail(`Unexpected error: ${messageOf(error)}`);
  }
}

function decodeDocument(bytes: Uint8Array): NoteDecodeResult {
  const document = decodeMessage<{ version?: { data?: Uint8Array }[] }>("Document", bytes);
  if (typeof document === "string") return fail(document);
  const [version] = document.version ?? [];
  if (!version) return fail("No versions found in Document");
  return version.data ? decodeText(version.data) : fail("No data in first version");
}

/** A text with its formatting. The cells of tables are stored in the same way. */
export function decodeText(bytes: Uint8Array): NoteDecodeResult {
  const body = decodeMessage<{ string?: string; attributeRun?: StoredRun[] }>("String", bytes);
  if (typeof body === "string") return fail(body);
  return {
    plainText: body.string ?? "",
    attributeRuns: (body.attributeRun ?? []).map(toAttributeRun),
    success: true,
  };
}

/** The message, or what is wrong with it. */
function decodeMessage<Message>(name: "Document" | "String", bytes: Uint8Array): Message | string {
  const type = getProtoRoot().lookupType(name);
  try {
    return type.toObject(type.decode(bytes), { longs: Number, enums: Number }) as Message;
  } catch (error) {
    return `${name} decode failed: ${messageOf(error)}`;
  }
}

function toAttributeRun({ length = 0, color, attachmentInfo, ...run }: StoredRun): NoteAttributeRun {
  const { attachmentIdentifier, typeUTI, typeUti = typeUTI } = attachmentInfo ?? {};
  return {
    length,
    ...run,
    ...(color && { color: { red: 0, green: 0, blue: 0, alpha: 1, ...color } }),
    ...(attachmentInfo && {
      attachmentInfo: {
        ...(attachmentIdentifier !== undefined && { attachmentIdentifier }),
        ...(typeUti !== undefined && { typeUti }),
      },
    }),
  };
}
