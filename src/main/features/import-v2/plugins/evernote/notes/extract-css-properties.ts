/** What Evernote itself notes in the `style` of an element. */
export interface EnexCssProperties {
  /**
   * The unknown fields hold parsed JSON whose shape nobody has checked.
   */
  enChs?: unknown;
  /**
   * Flags are true or absent, never false.
   */
  enTaskGroup?: true;
  enId?: string;
  enContentHash?: string;
  enHighlight?: string;
  enNodeId?: string;
  enTableOfContents?: true;
  enTranscription?: unknown;
  enRequiredFeatures?: unknown;
  enCodeblock?: true;
}

type PropertyName = keyof EnexCssProperties;

/**
 * Allows at most one space after the colon and minds the case, unlike the texts below.
 */
const FLAGS: readonly (readonly [PropertyName, RegExp])[] = [
  ["enTaskGroup", /--en-task-group: ?true/],
  ["enTableOfContents", /--en-tableofcontents: ?true/],
  // Older notes have one hyphen, newer ones two.
  ["enCodeblock", /-en-codeblock: ?true/],
];
/**
 * Each value ends at the first character outside its set: "--en-id:ab;color:red" gives "ab".
 */
const TEXTS: readonly (readonly [PropertyName, RegExp])[] = [
  ["enId", /--en-id:\s*([\da-f-]+)/i],
  ["enContentHash", /--en-content-hash:\s*([\da-f]+)/i],
  ["enHighlight", /--en-highlight:\s*(\w+)/i],
  ["enNodeId", /--en-nodeId:\s*([\da-f-]+)/i],
];
/**
 * The quotes delimit the value. JSON in plain text contains double quotes itself, so it stands in
 * single ones; base64 has neither.
 */
const RECORDS: readonly (readonly [PropertyName, RegExp, BufferEncoding])[] = [
  ["enChs", /--en-chs:\s*"([^"]*)"/, "base64"],
  ["enTranscription", /--en-transcription:\s*'([^']*)'/, "utf8"],
  ["enRequiredFeatures", /--en-requiredFeatures:\s*'([^']*)'/, "utf8"],
];

export function extractCssProperties(style: string | undefined): EnexCssProperties {
  // Most styles hold nothing of Evernote's own.
  if (!style || !/-en-/i.test(style)) return {};
  // No pattern has the g flag, so these shared expressions keep no position from one style to the
  // next.
  const found: Partial<Record<PropertyName, unknown>> = {};
  for (const [name, pattern] of FLAGS) if (pattern.test(style)) found[name] = true;
  for (const [name, pattern] of TEXTS) {
    const [, value] = pattern.exec(style) ?? [];
    if (value !== undefined) found[name] = value;
  }
  for (const [name, pattern, encoding] of RECORDS) {
    const [, text] = pattern.exec(style) ?? [];
    const value = text && parseJson(Buffer.from(text, encoding).toString());
    // Empty quotes and broken JSON leave the property out, but a JSON null is kept.
    if (value !== undefined && text) found[name] = value;
  }
  return found as EnexCssProperties;
}

/** Undefined for what is no JSON: such a property says nothing to anybody. */
function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
