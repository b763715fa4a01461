import { withoutOverrides } from "../content-tree.ts";

/** What the window can show in place; other files are only named. */
export type MediaKind = "picture" | "video" | "sound" | "pdf" | "mail" | "file";

/** A file that a block refers to. */
export interface MediaFile {
  readonly kind: MediaKind;
  /** Its place in the vault: `res://` with the name under which it is stored. */
  readonly storedUri?: string;
  /** Where it lies on the internet. */
  readonly remoteUrl?: string;
  /** The picture itself, as an address. */
  readonly data?: string;
  /** Where its address is another each time: what it is known by as long as the window is open. */
  readonly key?: string;
  readonly name: string;
  readonly mimeType: string;
  readonly sizeBytes?: number;
  /** In pixels. */
  readonly dimensions?: { readonly width: number; readonly height: number };
}

/** Names and types come with what was imported: of an object, "constructor" would find something. */
const MIME_TYPES: ReadonlyMap<string, string> = new Map([
  ["png", "image/png"],
  ["jpg", "image/jpeg"],
  ["jpeg", "image/jpeg"],
  ["gif", "image/gif"],
  ["webp", "image/webp"],
  ["svg", "image/svg+xml"],
  ["avif", "image/avif"],
  ["bmp", "image/bmp"],
  ["heic", "image/heic"],
  ["tiff", "image/tiff"],
  ["mp4", "video/mp4"],
  ["m4v", "video/mp4"],
  ["mov", "video/quicktime"],
  ["webm", "video/webm"],
  ["ogv", "video/ogg"],
  ["mp3", "audio/mpeg"],
  ["m4a", "audio/mp4"],
  ["aac", "audio/aac"],
  ["wav", "audio/wav"],
  ["ogg", "audio/ogg"],
  ["opus", "audio/ogg"],
  ["flac", "audio/flac"],
  ["caf", "audio/x-caf"],
  ["amr", "audio/amr"],
  ["pdf", "application/pdf"],
  ["eml", "message/rfc822"],
]);
const KINDS: ReadonlyMap<string, MediaKind> = new Map([
  ["image", "picture"],
  ["video", "video"],
  ["audio", "sound"],
]);
const KIND_NAMES: Readonly<Record<MediaKind, string>> = {
  picture: "Picture",
  video: "Video",
  sound: "Sound",
  pdf: "PDF",
  mail: "Mail",
  file: "File",
};
/** The browser can't draw them. */
const UNSHOWN_TYPES: ReadonlySet<string> = new Set(["image/heic", "image/heif", "image/tiff"]);

/** Importers describe files in different ways; some know only where a file is. */
export function readMediaFile(attributes: Readonly<Record<string, unknown>>): MediaFile {
  const text = (...names: string[]) =>
    names
      .map((name) => attributes[name])
      .find((value): value is string => typeof value === "string" && value !== "");
  const size = (name: string) => (Number(attributes[name]) > 0 ? Number(attributes[name]) : undefined);

  const address = text("resource_uri", "src", "url") ?? "";
  // "photo.exe" must not look like "exe.jpg".
  const fileName = withoutOverrides(text("filename", "title") ?? "");
  const mimeType =
    text("mime_type", "type")?.toLowerCase() ??
    MIME_TYPES.get(extensionOf(fileName)) ??
    MIME_TYPES.get(extensionOf(withoutQuery(address))) ??
    /^data:(image\/[\w.+-]+)/i.exec(address)?.[1]?.toLowerCase() ??
    // "image" alone says enough to show it.
    text("mediaType") ??
    "";
  const kind = kindOf(mimeType);
  const width = size("width");
  const height = size("height");
  return {
    kind,
    storedUri: /^res:\/\/[\w.-]+$/.test(address) ? address : undefined,
    remoteUrl: /^https?:\/\//i.test(address) ? address : undefined,
    data: /^data:image\/[\w.+-]+[;,]/i.test(address) ? address : undefined,
    name: fileName || (text("alt") ?? KIND_NAMES[kind]),
    mimeType,
    sizeBytes: size("size_bytes"),
    dimensions: width && height ? { width, height } : undefined,
  };
}

/** "Picture", or what the ending says: "XLSX file". */
export function describeKind({ kind, name, storedUri = "" }: MediaFile): string {
  const extension = extensionOf(name) || extensionOf(storedUri);
  return kind === "file" && extension ? `${extension.toUpperCase()} file` : KIND_NAMES[kind];
}

function kindOf(mimeType: string): MediaKind {
  if (mimeType === "application/pdf") return "pdf";
  if (mimeType === "message/rfc822") return "mail";
  return UNSHOWN_TYPES.has(mimeType) ? "file" : (KINDS.get(mimeType.split("/", 1)[0]!) ?? "file");
}

const extensionOf = (name: string): string => /\.(\w{1,8})$/.exec(name)?.[1]?.toLowerCase() ?? "";

const withoutQuery = (address: string): string => address.replace(/[?#].*$/s, "");
