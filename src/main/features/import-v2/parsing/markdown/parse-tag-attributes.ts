const ATTRIBUTE = /(?<![\w:-])([\w:-]+)\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'>]+))/g;

/** The attributes of a tag by their names in lower case. */
export function parseTagAttributes(text: string): Map<string, string> {
  return new Map(
    Array.from(text.matchAll(ATTRIBUTE), ([, name = "", doubleQuoted, singleQuoted, bare]) => [
      name.toLowerCase(),
      doubleQuoted ?? singleQuoted ?? bare ?? "",
    ]),
  );
}
