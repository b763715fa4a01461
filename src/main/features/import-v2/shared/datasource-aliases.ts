const ALIASES_BY_PLUGIN: Readonly<Record<string, readonly string[]>> = {
  chatgpt: [],
  "chromium-bookmarks": [],
  claude: [],
  "codex-local": ["codex"],
  "claude-code-local": ["claude-code"],
  "roam-research": ["roam"],
  readwise: ["readwise-highlights-remote", "readwise-reader-remote"],
  raindrop: ["raindrop.io", "raindrop-api", "raindrop-csv"],
  word: ["docx"],
  pdf: [],
  "vcf-contacts": ["vcf", "vcard"],
  "apple-contacts-archive": ["abbu", "apple-contacts"],
  "ics-calendar": ["ics", "calendar"],
  markdown: ["md"],
  evernote: [],
  filesystem: [],
  otter: [],
  "otter-docx": ["otter-docx-folder"],
  "x-twitter": ["twitter"],
  telegram: [],
  imessage: [],
  mbox: ["mbox-email"],
  "outlook-pst": ["pst", "outlook"],
  "apple-notes": ["applenotes"],
};

/** The names of the data sources that each plugin reads, its own id first. */
export const PLUGIN_DATASOURCE_NAMES: ReadonlyMap<string, readonly string[]> = new Map(
  Object.entries(ALIASES_BY_PLUGIN).map(([plugin, aliases]) => [plugin, [plugin, ...aliases]]),
);

/** From every name of a data source to the id of the plugin that reads it. */
export const DATASOURCE_ALIASES: ReadonlyMap<string, string> = new Map(
  [...PLUGIN_DATASOURCE_NAMES].flatMap(([plugin, names]) => names.map((name) => [name, plugin] as const)),
);
