import { expect, it } from "vitest";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { findLonePreviews } from "./find-lone-previews.ts";

const GOING = 1;
const STAYING = 2;
const GOING_TOO = 3;
const SITE = "https://site.example";

function fillVault(previewed: readonly string[]) {
  const vault = tempVault();
  const datasource = addRow(vault, "datasource", {});
  for (const _id of [GOING, STAYING, GOING_TOO]) {
    addRow(vault, "datastore", { _id, datasource, status: _id === GOING_TOO ? "deleting" : "active" });
  }
  for (const source_url of previewed) addRow(vault, "link_preview", { id: source_url, source_url });
  const write = (datastore: number, content: string, metadata: object = {}) =>
    addRow(vault, "block", { datastore, content, metadata: JSON.stringify(metadata) });
  const find = () => {
    const look = (search?: object) =>
      findLonePreviews({ db: vault } as unknown as WorkerDbClient, { datastoreId: GOING, search });
    let found = look();
    while (found.search) found = look(found.search);
    return found.ids;
  };
  return { find, write };
}

it.each([
  ["as a sentence", (url: string) => `See ${url}.`],
  ["as a link", (url: string) => `[See](${url}), and [more](https://other.example/)`],
  ["as the link of a picture", (url: string) => `[![x](https://cdn.example/a.png)](${url}#part)`],
  ["in markup", (url: string) => `<a href="${url.replace("&", "&amp;")}">See</a>`],
  ["in capitals", (url: string) => url.replace(SITE, "HTTPS://Site.Example")],
])("finds a page that a source names %s", (_, write) => {
  const page = `${SITE}/bread_(rye)?a=1&b=2`;
  const vault = fillVault([page]);
  vault.write(GOING, write(page));
  expect(vault.find()).toEqual([page]);
  vault.write(GOING_TOO, write(page));
  expect(vault.find()).toEqual([page]);
  vault.write(STAYING, write(page));
  expect(vault.find()).toEqual([]);
});

it("takes no page for another one, and leaves alone what the source has never named", () => {
  const { find, write } = fillVault([`${SITE}/a`, `${SITE}/b`, "site.example/c"]);
  write(GOING, "A bookmark", { entity: { properties: { url: `${SITE}/a` } } });
  write(GOING, `${SITE}/c`);
  write(STAYING, `${SITE}/ab and ${SITE}/a?b and ${SITE}/a/b`);
  expect(find()).toEqual([`${SITE}/a`, "site.example/c"]);
});
