import { nameWithoutEnding } from "./recognise-export.ts";

interface Named {
  readonly name: string;
}

/** The name, with a number if there is one like it. */
export function suggestName(name: string, datastores: readonly Named[]): string {
  const taken = new Set(datastores.map((datastore) => datastore.name.toLowerCase()));
  let suggestion = name;
  for (let number = 2; taken.has(suggestion.toLowerCase()); number++) suggestion = `${name} ${number}`;
  return suggestion;
}

/** Names for the sources that several files become, each of which no other has. */
export function nameFiles(
  files: readonly Named[] | undefined,
  datastores: readonly Named[],
): readonly string[] | undefined {
  const taken = [...datastores];
  return files?.map((file) => {
    const name = suggestName(nameWithoutEnding(file.name), taken);
    taken.push({ name });
    return name;
  });
}
