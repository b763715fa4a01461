import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { PAGE_ORIGIN } from "../../../shared/page-address.ts";
import type { NamedLogger } from "../../main/core/logging/named-logger.ts";
import type { HelperExtension } from "../browser/helper-extension.ts";
import type { HiddenPage } from "./hidden-page.ts";

export interface PageStorage {
  readonly helper: Pick<HelperExtension, "call">;
  readonly page: Pick<HiddenPage, "run">;
  /** Where the browser keeps it. */
  readonly profileFolder: string;
  /** Where a development server offers our pages. */
  readonly developmentOrigin?: string | undefined;
  readonly logger: Pick<NamedLogger, "warn">;
}

const FORGOTTEN_WITHIN_MS = 2_000;

/** Drafts that were saved, sent or deleted would stay in the browser's files. Never fails: what stays goes the next time. */
export async function forgetRemovedData(storage: PageStorage): Promise<void> {
  const steps = [renewSimpleStorage(storage), deleteEmptyDatabases(storage)];
  const forgotten = Promise.all(
    steps.map((step) =>
      step.catch((error: unknown) =>
        storage.logger.warn("Removed texts may be left in the browser's files until the next time", {
          error,
        }),
      ),
    ),
  );
  await Promise.race([forgotten, sleep(FORGOTTEN_WITHIN_MS, undefined, { ref: false })]);
}

/**
 * The browser writes its files anew only when it clears the storage of all pages of all times; ours are the exception, also
 * those that a development server offers.
 */
function renewSimpleStorage({ helper, developmentOrigin = PAGE_ORIGIN }: PageStorage): Promise<void> {
  return helper.call(
    (chrome, ...ours) =>
      chrome.browsingData.remove({ since: 0, excludeOrigins: ours }, { localStorage: true }),
    PAGE_ORIGIN,
    developmentOrigin,
  );
}

/** The files of databases can only be deleted as a whole, and so they are once nothing is left in any of them. */
async function deleteEmptyDatabases({ helper, page, profileFolder }: PageStorage): Promise<void> {
  // Most of the time there are none, and a page takes a moment to open.
  const files = await readdir(join(profileFolder, "Default", "IndexedDB")).catch(() => []);
  if (files.length === 0) return;
  if (!(await page.run(areDatabasesEmpty))) return;
  await helper.call(
    (chrome, origin) => chrome.browsingData.remove({ since: 0, origins: [origin] }, { indexedDB: true }),
    PAGE_ORIGIN,
  );
}

/** Runs in the page. */
async function areDatabasesEmpty(): Promise<boolean> {
  const settled = <Result>(request: IDBRequest<Result>) =>
    new Promise<Result>((resolve, reject) => {
      request.onsuccess = () => resolve(request.result);
      request.onerror = () => reject(request.error);
    });
  for (const { name } of await indexedDB.databases()) {
    const database = await settled(indexedDB.open(name!));
    try {
      for (const store of database.objectStoreNames) {
        if ((await settled(database.transaction(store).objectStore(store).count())) > 0) return false;
      }
    } finally {
      database.close();
    }
  }
  return true;
}
