import type { Person } from "./person.ts";

/** Opens the form for an export of a kind, however many kinds of records there are to choose from. */
export function beginImport({ page }: Person, kind: string): Promise<unknown> {
  return page.evaluate((wanted) => {
    window.location.hash = `#/imports/new?kind=${wanted}`;
  }, kind);
}

export const beginChatGptImport = (person: Person): Promise<unknown> => beginImport(person, "chatgpt");
