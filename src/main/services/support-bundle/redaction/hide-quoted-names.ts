const EXTENSION =
  /\.(?:pdf|md|markdown|txt|rtf|docx?|odt|xlsx?|csv|pptx?|eml|emlx|mbox|pst|vcf|ics|enex|zip|png|jpe?g|gif|webp|heic|tiff?|svg|mp3|m4a|wav|ogg|opus|mp4|mov)\b/
    .source;
/** Also one of its records, such as "Ada.vcf:record-1". */
const DOCUMENT = new RegExp(`${EXTENSION}(?:$|:)`, "i");
/** From where a sentence can begin to name it, since names hold blanks. */
const NAMED_DOCUMENT = new RegExp(String.raw`(^|[:,;([{"'“\n]\s?)[^:,;([{"'“”\n]{1,200}(${EXTENSION})`, "gi");
/** What an import had to do without stands at the end of its warnings. */
const NAMES_AT_END = /^(Stage warning: [^:]*: ).+/s;
/** Of files that were put into the inbox. */
const INBOX_FILE = /(\bartifact "|[\\/]Inbox[\\/])[^"'”\n]+/g;
/** As errors name it. The inbox can be any folder. */
const QUOTED_FILE = /'((?:[a-z]:)?[\\/](?:[^'\n]*[\\/])?)[^'\\/\n]+'/gi;
const IDENTIFIER = /^[\w:.@*+/-]*$/;

/** Where the application keeps its own files. */
export const OWN_PATH = /[\\/]config[\\/](?:database|vaults|logs|temp|help|merge|sourceData)\b/;

export const isDocumentName = (text: string): boolean => DOCUMENT.test(text);

/** What the application says of the user's things, without what they are called. */
export function hideQuotedNames(text: string): string {
  return text
    .replace(NAMES_AT_END, "$1[names]")
    .replace(INBOX_FILE, "$1[name]")
    .replace(QUOTED_FILE, (path, folder) => (OWN_PATH.test(path) ? path : `'${folder}[name]'`))
    .replace(/“[^”]*”/g, "“[name]”")
    .replace(/"([^"]*)"/g, (quoted, name) => (IDENTIFIER.test(name) ? quoted : '"[name]"'))
    .replace(NAMED_DOCUMENT, "$1[name]$2");
}
