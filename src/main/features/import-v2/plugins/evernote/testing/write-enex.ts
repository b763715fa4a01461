/**
 * Writes the XML of a whole export from short descriptions of notes, so that tests can feed a
 * reader with real text. Each note wraps its body as ENML in a CDATA section, followed by its
 * further fields and its attachments in base64. Values are inserted as they are.
 */
interface TestAttachment {
  readonly bytes: string | Uint8Array;
  readonly mime?: string;
  readonly name?: string;
  /** Further elements. */
  readonly fields?: string;
}

interface TestNote {
  readonly title: string;
  /** What stands within `en-note`. */
  readonly body?: string;
  /** Further elements of the note. */
  readonly fields?: string;
  readonly attachments?: readonly TestAttachment[];
}

/**
 * Stands in only when a note gives no fields; one that gives some has to bring its own creation
 * time.
 */
const CREATED = "<created>20240131T235959Z</created>";

/** An export as Evernote writes it. Texts have to be escaped already. */
export function writeEnex(notes: readonly TestNote[]): string {
  return [
    '<?xml version="1.0" encoding="UTF-8"?>',
    '<!DOCTYPE en-export SYSTEM "http://xml.evernote.com/pub/evernote-export4.dtd">',
    '<en-export export-date="20240301T000000Z" application="Evernote" version="10.74.1">',
    ...notes.map(writeNote),
    "</en-export>",
  ].join("\n");
}

function writeNote({ title, body = "", fields = CREATED, attachments = [] }: TestNote): string {
  // Lies within CDATA, so its markup needs no second escaping, but a body must not contain the end
  // mark of such a section.
  const enml = `<?xml version="1.0" encoding="UTF-8"?><en-note>${body}</en-note>`;
  const resources = attachments.map(writeAttachment).join("");
  return `<note>\n<title>${title}</title><content><![CDATA[${enml}]]></content>${fields}${resources}</note>`;
}

function writeAttachment({ bytes, mime = "image/png", name, fields = "" }: TestAttachment): string {
  // Breaks the base64 after every 80 characters: 100 bytes give 136 characters, so a line of 80
  // and one of 56.
  const lines = Buffer.from(bytes).toString("base64").replace(/.{80}/g, "$&\n");
  const attributes = name ? `<resource-attributes><file-name>${name}</file-name></resource-attributes>` : "";
  return `<resource><data encoding="base64">\n${lines}\n</data><mime>${mime}</mime>${fields}${attributes}</resource>`;
}
