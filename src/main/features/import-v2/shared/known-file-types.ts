/** How far a statement about a file's type can be trusted. */
export type Confidence = "high" | "medium" | "low";

/**
 * One row of the tables below in looked-up form. All names of a type lead to the same object, so
 * it must not be changed.
 */
interface FileType {
  readonly mimeType: string;
  /** Without dots; new files get the first. */
  readonly extensions: readonly string[];
  /** Stored as a ZIP archive, which the first bytes can't tell from any other. */
  readonly isZipPackage: boolean;
}

// The MIME type, its extensions, and other names under which it goes.
type FileTypeRow = readonly [mimeType: string, extensions: string, otherNames?: string];

/**
 * The order of rows matters where two list the same extension: the earlier one owns it. "m4a"
 * stands under audio/m4a and audio/mp4, so a file with that extension is taken for audio/m4a,
 * while audio/mp4 still offers "m4a" for new files. Extensions and other names are parted by
 * exactly one space, and everything is in lower case, because the lookups compare the text as it
 * is.
 */
const FILE_TYPES: readonly FileTypeRow[] = [
  ["image/png", "png", "image/x-png"],
  ["image/jpeg", "jpg jpeg jpe jfif", "image/jpg image/pjpeg"],
  ["image/gif", "gif"],
  ["image/webp", "webp"],
  ["image/bmp", "bmp dib", "image/x-bmp image/x-ms-bmp"],
  ["image/tiff", "tif tiff"],
  ["image/heic", "heic heics"],
  ["image/heif", "heif heifs hif"],
  ["image/avif", "avif"],
  ["image/svg+xml", "svg"],
  ["image/x-icon", "ico", "image/vnd.microsoft.icon"],
  ["image/vnd.adobe.photoshop", "psd", "application/x-photoshop"],
  ["image/x-adobe-dng", "dng"],
  ["audio/wav", "wav", "audio/wave audio/x-wav audio/vnd.wave"],
  ["audio/ogg", "ogg oga opus", "application/ogg audio/opus"],
  ["audio/mpeg", "mp3", "audio/mp3 audio/mpeg3 audio/x-mpeg-3"],
  ["audio/m4a", "m4a m4b m4r", "audio/x-m4a"],
  ["audio/mp4", "m4a m4b"],
  ["audio/aac", "aac", "audio/x-aac audio/aacp"],
  ["audio/flac", "flac", "audio/x-flac"],
  ["audio/aiff", "aif aiff", "audio/x-aiff"],
  ["audio/amr", "amr"],
  ["audio/x-caf", "caf"],
  ["audio/midi", "mid midi", "audio/x-midi"],
  ["audio/x-ms-wma", "wma"],
  ["video/mp4", "mp4 m4v", "video/x-m4v"],
  ["video/quicktime", "mov qt"],
  ["video/webm", "webm"],
  ["video/x-matroska", "mkv"],
  ["video/x-msvideo", "avi", "video/avi video/msvideo"],
  ["video/mpeg", "mpg mpeg"],
  ["video/3gpp", "3gp 3gpp"],
  ["video/x-ms-wmv", "wmv"],
  ["application/pdf", "pdf", "application/x-pdf"],
  ["application/msword", "doc dot"],
  ["application/vnd.ms-excel", "xls xlt", "application/msexcel application/x-msexcel"],
  ["application/vnd.ms-powerpoint", "ppt pps", "application/mspowerpoint"],
  ["application/vnd.ms-outlook", "msg"],
  ["application/rtf", "rtf", "text/rtf"],
  ["application/json", "json", "text/json"],
  ["application/x-ipynb+json", "ipynb"],
  ["application/geo+json", "geojson"],
  ["application/pgp-signature", "asc sig"],
  ["application/pkcs7-signature", "p7s", "application/x-pkcs7-signature"],
  ["application/postscript", "ps eps ai"],
  ["application/x-sqlite3", "sqlite sqlite3", "application/vnd.sqlite3"],
  ["application/gzip", "gz tgz", "application/x-gzip"],
  ["application/x-tar", "tar"],
  ["application/x-7z-compressed", "7z"],
  ["application/vnd.rar", "rar", "application/x-rar-compressed application/x-rar"],
  ["application/x-bzip2", "bz2"],
  ["application/x-xz", "xz"],
  ["text/javascript", "js mjs", "application/javascript application/x-javascript"],
  ["text/yaml", "yaml yml", "application/yaml application/x-yaml"],
  ["font/ttf", "ttf"],
  ["font/otf", "otf"],
  ["font/woff", "woff"],
  ["font/woff2", "woff2"],
  ["text/html", "html htm", "application/xhtml+xml"],
  ["text/markdown", "md markdown", "text/x-markdown"],
  ["text/csv", "csv", "application/csv text/comma-separated-values"],
  ["text/tab-separated-values", "tsv"],
  ["text/calendar", "ics", "application/ics"],
  ["text/vcard", "vcf vcard", "text/x-vcard text/directory"],
  ["text/css", "css"],
  ["text/vtt", "vtt"],
  ["message/rfc822", "eml"],
  ["text/plain", "txt text log"],
  ["text/xml", "xml", "application/xml"],
  ["application/zip", "zip", "application/x-zip application/x-zip-compressed"],
  [
    "application/octet-stream",
    "bin dat exe dll dmg iso img",
    "binary/octet-stream application/binary application/x-binary application/unknown application/force-download application/x-download",
  ],
];

/**
 * Rows have the same form as above, but get isZipPackage set. The names must be in lower case even
 * where a type is usually written with capitals, as in "macroenabled", since normalizeMimeType
 * lowers a name before it looks it up.
 */
const ZIP_PACKAGES: readonly FileTypeRow[] = [
  ["application/vnd.openxmlformats-officedocument.wordprocessingml.document", "docx"],
  ["application/vnd.openxmlformats-officedocument.wordprocessingml.template", "dotx"],
  ["application/vnd.openxmlformats-officedocument.spreadsheetml.sheet", "xlsx"],
  ["application/vnd.openxmlformats-officedocument.spreadsheetml.template", "xltx"],
  ["application/vnd.openxmlformats-officedocument.presentationml.presentation", "pptx"],
  ["application/vnd.openxmlformats-officedocument.presentationml.slideshow", "ppsx"],
  ["application/vnd.ms-word.document.macroenabled.12", "docm"],
  ["application/vnd.ms-excel.sheet.macroenabled.12", "xlsm"],
  ["application/vnd.ms-powerpoint.presentation.macroenabled.12", "pptm"],
  ["application/vnd.oasis.opendocument.text", "odt"],
  ["application/vnd.oasis.opendocument.spreadsheet", "ods"],
  ["application/vnd.oasis.opendocument.presentation", "odp"],
  ["application/vnd.oasis.opendocument.graphics", "odg"],
  ["application/vnd.apple.pages", "pages", "application/x-iwork-pages-sffpages"],
  ["application/vnd.apple.numbers", "numbers", "application/x-iwork-numbers-sffnumbers"],
  ["application/vnd.apple.keynote", "key", "application/x-iwork-keynote-sffkey"],
  ["application/epub+zip", "epub"],
  ["application/vnd.google-earth.kmz", "kmz"],
  ["application/vnd.apple.pkpass", "pkpass"],
  ["application/java-archive", "jar"],
  ["application/vnd.android.package-archive", "apk"],
];

/**
 * Raw photos and drawings begin like files of other types. Mail programs name some types after the program that opens
 * them. Only the extension tells what all these are.
 */
const FURTHER_EXTENSIONS: Readonly<Record<string, string>> = {
  "image/tiff": "dng cr2 nef nrw arw sr2 srf pef srw 3fr fff iiq erf mef mos dcr kdc rwl gpr",
  "video/mp4": "cr3",
  "application/pdf": "ai",
  "application/vnd.ms-excel": "csv tsv xlsx xlsm xlsb",
  "application/vnd.ms-powerpoint": "pptx pptm ppsx",
  "application/msword": "rtf docx docm",
};

/**
 * Leads to an extension and not to a MIME type, so each value must also be an extension in one of
 * the tables above. An extension that is missing there would leave its identifier without a type.
 */
const UNIFORM_TYPE_EXTENSIONS: Readonly<Record<string, string>> = {
  "public.png": "png",
  "public.jpeg": "jpg",
  "com.compuserve.gif": "gif",
  "org.webmproject.webp": "webp",
  "com.microsoft.bmp": "bmp",
  "public.tiff": "tif",
  "public.heic": "heic",
  "public.heif": "heif",
  "public.avif": "avif",
  "public.svg-image": "svg",
  "com.adobe.photoshop-image": "psd",
  "com.adobe.raw-image": "dng",
  "com.microsoft.waveform-audio": "wav",
  "public.mp3": "mp3",
  "com.apple.m4a-audio": "m4a",
  "public.mpeg-4-audio": "m4a",
  "public.aac-audio": "aac",
  "org.xiph.flac": "flac",
  "public.aiff-audio": "aif",
  "org.3gpp.adaptive-multi-rate-audio": "amr",
  "com.apple.coreaudio-format": "caf",
  "public.mpeg-4": "mp4",
  "com.apple.m4v-video": "m4v",
  "com.apple.quicktime-movie": "mov",
  "public.avi": "avi",
  "public.mpeg": "mpg",
  "public.3gpp": "3gp",
  "com.adobe.pdf": "pdf",
  "com.microsoft.word.doc": "doc",
  "com.microsoft.excel.xls": "xls",
  "com.microsoft.powerpoint.ppt": "ppt",
  "org.openxmlformats.wordprocessingml.document": "docx",
  "org.openxmlformats.spreadsheetml.sheet": "xlsx",
  "org.openxmlformats.presentationml.presentation": "pptx",
  "com.apple.iwork.pages.sffpages": "pages",
  "com.apple.iwork.numbers.sffnumbers": "numbers",
  "com.apple.iwork.keynote.sffkey": "key",
  "org.idpf.epub-container": "epub",
  "com.apple.pkpass": "pkpass",
  "public.rtf": "rtf",
  "public.json": "json",
  "public.html": "html",
  "net.daringfireball.markdown": "md",
  "public.comma-separated-values-text": "csv",
  "com.apple.ical.ics": "ics",
  "public.vcard": "vcf",
  "com.apple.mail.email": "eml",
  "public.plain-text": "txt",
  "public.utf8-plain-text": "txt",
  "public.xml": "xml",
};

/**
 * Holds usual names only, so a name like "application/x-zip" has to go through normalizeMimeType
 * before it is compared with this set or the next.
 */
const GENERIC_MIME_TYPES = new Set(["application/octet-stream", "application/zip"]);
/** Many more precise types go under these names, and their files keep extensions that we don't know. */
const LOOSE_MIME_TYPES = new Set(["text/plain", "text/xml", "application/zip"]);

/**
 * Has a key for the usual name and for each other name. A name that is listed twice would belong
 * to the later row, unlike an extension.
 */
const typesByMimeType = new Map<string, FileType>();
/**
 * Has one type per extension, though a type can have many extensions.
 */
const typesByExtension = new Map<string, FileType>();
// The plain types are entered first, so they would keep an extension that a ZIP package also
// lists.
for (const [rows, isZipPackage] of [
  [FILE_TYPES, false],
  [ZIP_PACKAGES, true],
] as const) {
  for (const [mimeType, extensions, otherNames] of rows) {
    // Splitting keeps the order of the row, on which the choice of the extension for new files
    // rests.
    const type = { mimeType, extensions: extensions.split(" "), isZipPackage };
    for (const name of [mimeType, ...(otherNames?.split(" ") ?? [])]) typesByMimeType.set(name, type);
    for (const extension of type.extensions) {
      // Without this check the last row would win, and "m4a" would mean audio/mp4.
      if (!typesByExtension.has(extension)) typesByExtension.set(extension, type);
    }
  }
}

/** The usual name of a MIME type, without its parameters; nothing for a text that is none. */
export function normalizeMimeType(text: string | undefined): string | undefined {
  // Cuts at the first semicolon, along with the spaces before it: " Text/HTML ; charset=utf-8"
  // becomes "text/html". A missing text becomes an empty name, which the next check turns away.
  const [name = ""] = (text ?? "").trim().toLowerCase().split(/\s*;/, 1);
  if (!/^[\w.+-]+\/[\w.+*-]+$/.test(name)) return undefined;
  // "image/x-png" becomes "image/png". A well-formed name that the tables lack is kept as it is,
  // so a result doesn't mean that the type is known.
  return typesByMimeType.get(name)?.mimeType ?? name;
}

/** Whether a MIME type says next to nothing about a file. */
export function isGenericMimeType(mimeType: string): boolean {
  return GENERIC_MIME_TYPES.has(mimeType) || mimeType.endsWith("/*");
}

/**
 * A type can be both loose and generic, as application/zip is; text/plain is loose alone.
 */
export function isLooseMimeType(mimeType: string): boolean {
  return LOOSE_MIME_TYPES.has(mimeType);
}

/**
 * True for application/java-archive, but false for application/zip itself, because that stands
 * among the plain types. An unknown type gives false too.
 */
export function isZipPackage(mimeType: string): boolean {
  return typesByMimeType.get(mimeType)?.isZipPackage ?? false;
}

/** Whether the extension says more than the type, and doesn't contradict it. */
export function isMorePrecise(extension: string, mimeType: string): boolean {
  // Compares whole words, so "cr" doesn't match "cr2". For application/vnd.ms-excel, "csv" gives
  // true, but "xls" gives false: it is the type's own extension and adds nothing. Only the usual
  // names are keys here, so another name such as "application/msexcel" gives false for every
  // extension.
  return FURTHER_EXTENSIONS[mimeType]?.split(" ").includes(extension) ?? false;
}

/**
 * Accepts other names as well: "audio/mp3" gives "mp3". The list belongs to the table, so callers
 * must copy it before they change it. An unknown type gives an empty list, which leaves no first
 * extension to take.
 */
export function extensionsOf(mimeType: string): readonly string[] {
  return typesByMimeType.get(mimeType)?.extensions ?? [];
}

/**
 * Expects lower case and no dot: neither "PNG" nor ".png" is found.
 */
export function mimeTypeOfExtension(extension: string): string | undefined {
  return typesByExtension.get(extension)?.mimeType;
}

/**
 * Goes by way of the extension, so an identifier and a file name lead to the same type.
 * "public.mpeg-4-audio" gives "m4a" and thus audio/m4a, not audio/mp4.
 */
export function mimeTypeOfUniformType(identifier: string): string | undefined {
  return mimeTypeOfExtension(UNIFORM_TYPE_EXTENSIONS[identifier] ?? "");
}
