import { recordOf, textOf } from "../values.ts";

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
const PROGRAM = /^(?:desktop|mobile|web|mail)\.[\w.]+$/;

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

/** From the values that stand in these places. */
export function readFolders(facts: readonly unknown[]): readonly string[] {
  const [labels, mailFolder, notePath, folder, notebook] = facts;
  const names = joinLabels(labels);
  // Only a mail can lie in several.
  return names.length > 0 ? names : [nameFolder({ mailFolder, notePath, folder, notebook })].filter(Boolean);
}

type FolderFact = "mailFolder" | "notePath" | "folder" | "notebook";

/** What the folder is called that an entry lies in. Empty where nothing tells. */
export function nameFolder(facts: { readonly [Fact in FolderFact]?: unknown }): string {
  return (
    // Mail programs begin with the top of their archive.
    textOf(facts.mailFolder).replace(/^[^/]*\/(?=.)/, "") ||
    textOf(facts.notePath).replace(/\/?[^/]*$/, "") ||
    textOf(facts.folder) ||
    textOf(facts.notebook).replace(PROGRAM, "")
  );
}

/** The labels of a mail as Gmail has them. */
export function joinLabels(labels: unknown): string[] {
  if (!Array.isArray(labels)) return [];
  const text = labels.map(textOf).join("\n");
  const whole = text.replace(QUOTED_LABEL, (_, label: string) => label.replaceAll("\n", ", "));
  return whole.split("\n").filter(Boolean);
}
