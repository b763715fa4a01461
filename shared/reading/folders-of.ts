type Fields = Readonly<Record<string, unknown>>;

/** Where the metadata of an entry can tell in which folders it lies. Each source has a place of its own for them. */
export const FOLDER_FACTS = [
  "original.labels",
  "processed_data.original_folder_path",
  "processed_data.relativePath",
  "entity.properties.folder",
  "entity.properties.notebook",
] as const;

/** In the place of the notebook, exports often name the program that wrote the note, such as "desktop.mac". */
const PROGRAM = /^(?:desktop|mobile|web|mail)\b.*/;

/** A label with a comma stands in quotes. Imports cut it there nevertheless. */
const QUOTED_LABEL = /^"([^"]+)"$/gm;

/** The folders, labels or the notebook in which an entry lies, as far as its metadata tells. */
export function foldersOf(metadata: Fields): readonly string[] {
  return readFolders(
    FOLDER_FACTS.map((path) =>
      path.split(".").reduce<unknown>((fields, name) => recordOf(fields)[name], metadata),
    ),
  );
}

/** `facts` are the values that stand in these places. */
export function readFolders([
  labels,
  mailFolder,
  notePath,
  folder,
  notebook,
]: readonly unknown[]): readonly string[] {
  // Only a mail can lie in several.
  if (Array.isArray(labels) && labels.length > 0) return joinLabels(labels);
  const name =
    // Mail programs begin with the top of their archive.
    textOf(mailFolder).replace(/^[^/]*\/(?=.)/, "") ||
    textOf(notePath).replace(/\/?[^/]*$/, "") ||
    textOf(folder) ||
    textOf(notebook).replace(PROGRAM, "");
  return name ? [name] : [];
}

function joinLabels(labels: readonly unknown[]): string[] {
  const text = labels.map(textOf).join("\n");
  const whole = text.replace(QUOTED_LABEL, (_, label: string) => label.replaceAll("\n", ", "));
  return whole.split("\n").filter(Boolean);
}

const textOf = (value: unknown): string => (typeof value === "string" ? value : "");

const recordOf = (value: unknown): Fields =>
  typeof value === "object" && value !== null ? (value as Fields) : {};
