import type { Person } from "./person.ts";

/** Opens the form for an export of ChatGPT, however many kinds of records there are to choose from. */
export function beginChatGptImport({ page }: Person): Promise<unknown> {
  return page.evaluate(() => {
    window.location.hash = "#/imports/new?kind=chatgpt";
  });
}
