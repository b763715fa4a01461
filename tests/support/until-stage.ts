/*
 * Resolves with the data of the first progress event at the wanted stage, but hears just those
 * sent after it began to listen, so call it before the import can get there.
 */
import type { Page } from "puppeteer-core";
import { ImportRunEventType } from "../../shared/channels/import.ts";

/** Waits until an import gets to this stage. */
export function untilStage(page: Page, wanted: string): Promise<unknown> {
  // The function runs inside the page and can't see this module's variables, which is why channel
  // and stage are handed over as arguments.
  return page.evaluate(
    (channel, stage) =>
      new Promise((resolve) => {
        window.kestrune.on(channel, (event) => {
          const { data } = event as { data: { stage: string } };
          if (data.stage === stage) resolve(data);
        });
      }),
    ImportRunEventType.IMPORT_PROGRESS,
    wanted,
  );
}
