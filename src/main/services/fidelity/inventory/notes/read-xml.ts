import { SaxesParser } from "saxes";

export type XmlAttributes = Readonly<Record<string, string>>;

/** All names come without their prefixes. `path` holds those of the surrounding elements, and at its end the own one. */
export interface XmlReader {
  open(name: string, attributes: XmlAttributes, path: readonly string[]): void;
  close?(name: string, path: readonly string[]): void;
  text?(text: string, path: readonly string[]): void;
}

/** Tells of a document piece by piece. Fails when it is damaged. */
export function readXml(xml: string, reader: XmlReader): void {
  const parser = new SaxesParser();
  const path: string[] = [];
  parser.on("opentag", ({ name, attributes }) => {
    path.push(withoutPrefix(name));
    const plain = Object.entries<string>(attributes).map(([key, value]) => [withoutPrefix(key), value]);
    reader.open(path.at(-1)!, Object.fromEntries(plain), path);
  });
  parser.on("text", (text) => reader.text?.(text, path));
  parser.on("cdata", (text) => reader.text?.(text, path));
  parser.on("closetag", () => {
    reader.close?.(path.at(-1)!, path);
    path.pop();
  });
  parser.on("error", (error) => {
    throw error;
  });
  parser.write(xml).close();
}

const withoutPrefix = (name: string): string => name.slice(name.indexOf(":") + 1);
