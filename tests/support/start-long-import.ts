/*
 * Asks the application for an import of generated pages and hands back the id from the answer that
 * accepts it.
 */
import type { Page } from "puppeteer-core";
import { expect } from "vitest";
import { V2TestIpcChannel } from "../../shared/channels/import.ts";
import { ask } from "./ask.ts";

/** Starts an import that takes several seconds. */
export async function startLongImport(page: Page): Promise<string> {
  // The ids run from page-0 to page-29999, so none repeats; their number is what makes the import
  // long.
  const pages = Array.from({ length: 30_000 }, (_, id) => ({ id: `page-${id}`, title: `Page ${id}` }));
  const request = {
    datasourceName: "test",
    datastoreName: "Notes",
    datastoreDescription: "",
    importType: "manual",
    source: { type: "data", data: { pages } },
  };
  const answer = await ask(page, V2TestIpcChannel.START_IMPORT, request);
  expect(answer).toMatchObject({ success: true, data: { accepted: true } });
  return (answer as { data: { importId: string } }).data.importId;
}
