type Attributes = Readonly<Record<string, string | undefined>>;

/** An element as a model reads it. Attributes that say nothing are left out. */
export const taggedElement = (name: string, attributes: Attributes, content: string): string =>
  `<${name}${writeAttributes(attributes)}>\n${content}\n</${name}>`;

export const emptyElement = (name: string, attributes: Attributes): string =>
  `<${name}${writeAttributes(attributes)} />`;

const writeAttributes = (attributes: Attributes): string =>
  Object.entries(attributes)
    .filter(([, value]) => value)
    .map(([name, value]) => ` ${name}="${escapeAttribute(value!)}"`)
    .join("");

/** Files and entries may have any name. */
const escapeAttribute = (value: string): string => value.replaceAll('"', "&quot;").replaceAll("<", "&lt;");
