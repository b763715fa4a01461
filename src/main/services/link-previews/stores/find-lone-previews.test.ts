import { expect, it } from "vitest";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { findLonePreviews } from "./find-lone-previews.ts";

const STAYING = 1;
const GOING = 2;
const SITE = "https://site.example";

function fillVault(previewed: readonly string[]) {
  const vault = tempVault();
  const datasource = addRow(vault, "datasource", {});
  for (const _id of [STAYING, GOING]) {
    addRow(vault, "datastore", { _id, datasource, status: _id === GOING ? "deleting" : "active" });
  }
  for (const source_url of previewed) addRow(vault, "link_preview", { id: source_url, source_url });
  const write = (datastore: number, content: string, metadata: object = {}) =>
    addRow(vault, "block", { datastore, content, metadata: JSON.stringify(metadata) });
  const find = () => {
    const look = (search?: object) =>
      findLonePreviews({ db: vault } as unknown as WorkerDbClient, { search });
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
  ["with the marks of Markdown", (url: string) => `See ${url.replaceAll(/[_&]/g, "\\$&")}.`],
  ["in capitals", (url: string) => url.replace(SITE, "HTTPS://Site.Example")],
])("keeps the preview of a page that an entry names %s", (_, write) => {
  const page = `${SITE}/bread_(rye)?a=1&b=2`;
  const vault = fillVault([page]);
  vault.write(GOING, write(page));
  expect(vault.find()).toEqual([page]);
  vault.write(STAYING, write(page));
  expect(vault.find()).toEqual([]);
});

it("takes no page for another one, and finds those that no entry names any more", () => {
  const previewed = [`${SITE}/a`, `${SITE}/b`, "site.example/c", "http://www.site.example/"];
  const { find, write } = fillVault(previewed);
  write(STAYING, "A bookmark", { entity: { properties: { url: `${SITE}/b` } } });
  write(STAYING, `${SITE}/ab and ${SITE}/a?b and ${SITE}/a/b, or www.site.example`);
  expect(find()).toEqual([`${SITE}/a`, "site.example/c"]);
});
