/** Other names of the formats, as datasources and people use them. */
export const FORMAT_ALIASES: Readonly<Record<string, readonly string[]>> = {
  markdown: ["obsidian", "md"],
  "roam-json": ["roam", "roam-research"],
  enex: ["evernote"],
};

/** The name under which a format is known here, if it is known by another one. */
export function resolveFormatAlias(alias: string): string | undefined {
  return Object.keys(FORMAT_ALIASES).find((format) => FORMAT_ALIASES[format]!.includes(alias));
}

/** Whether two names mean the same format. */
export function isSameFormat(one: string, other: string): boolean {
  return (resolveFormatAlias(one) ?? one) === (resolveFormatAlias(other) ?? other);
}
