/*
 * Checks that one list made of datastores, projects and package parts can be cut into pages
 * anywhere without a gap or a repeat. A temporary vault supplies the rows, and a stub supplies the
 * parts, so the test fixes how the two are joined and not how packages are read.
 */
import { expect, it } from "vitest";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { openTestVault } from "../../testing/open-test-vault.ts";
import { listResources } from "./list-resources.ts";

it("lists the parts of packages behind sources and projects, wherever a page ends", async () => {
  const { vault } = await openTestVault("vault-1a");
  const datasource = addRow(vault, "datasource", { name: "files" });
  for (const name of ["Notes", "Mail"]) addRow(vault, "datastore", { name, datasource, status: "active" });
  addRow(vault, "project", { name: "Boat", guid: "boat" });
  const parts = [1, 2, 3].map((part) => {
    const title = `Garden (${part} of 3)`;
    return { uri: `kestrune://part/${part}`, title, finalizedAt: "2026-01-01T00:00:00.000Z" };
  });
  const listPage = async (offset: number, type?: "project") => {
    const page = { type, limit: 2, offset };
    const resources = await listResources(vault, "vault-1a", page, async () => parts);
    return resources.map(({ title }) => title);
  };
  // Three rows and three parts make six entries: the page at offset 2 takes one of each kind, and
  // offset 6 lies past the end.
  expect(await Promise.all([0, 2, 4, 6].map((offset) => listPage(offset)))).toEqual([
    ["Notes", "Mail"],
    ["Boat", "Garden (1 of 3)"],
    ["Garden (2 of 3)", "Garden (3 of 3)"],
    [],
  ]);
  expect(await listPage(0, "project")).toEqual(["Boat"]);
});
