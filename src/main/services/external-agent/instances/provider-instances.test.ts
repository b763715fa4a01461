/*
 * Tests the store alone and together with its JSON file in a temporary folder. A restart is played
 * by opening a second store on the same path, so whatever it knows must have come from the file or
 * from the defaults. The input goes through the input schema first, which fills in what the tests
 * leave out.
 */
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import {
  ProviderInstanceInputSchema,
  ProviderInstanceSchema,
} from "../../../../../shared/external-agent/provider-instance.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { ProviderInstanceFilePersistence } from "./provider-instance-file-persistence.ts";
import { ProviderInstanceStore } from "./provider-instance-store.ts";

const CLAUDE = { providerKind: "claude", displayName: "Work" } as const;
const read = (input: object) => ProviderInstanceInputSchema.parse({ ...CLAUDE, ...input });

async function openStore(path: string) {
  const store = new ProviderInstanceStore(new ProviderInstanceFilePersistence(path));
  await store.initialize();
  return store;
}

it("sets up a program with what is usual, and keeps what only time and its files are about", () => {
  const store = new ProviderInstanceStore();
  const made = store.upsert(read({ model: "opus" }));
  expect(made).toMatchObject({
    enabled: true,
    billingPreference: "subscription",
    environmentOverlay: {},
    secretRefs: [],
    experimental: true,
    model: "opus",
    fileCapabilities: { delivery: "workspace-materialized" },
  });
  const fileCapabilities = { ...made.fileCapabilities!, maxFilesPerTurn: 2 };
  // An update has to carry the id, otherwise the store would make a second instance.
  store.upsert(read({ id: made.id, fileCapabilities }));
  // Names neither a model nor file capabilities: "opus" is cleared, while the limit of 2 files
  // from the update before stays.
  const changed = store.upsert(read({ id: made.id, displayName: "Home" }));
  expect(changed).toMatchObject({ createdAt: made.createdAt, displayName: "Home", fileCapabilities });
  expect(changed).not.toHaveProperty("model");
  expect(store.list("claude").map(({ id }) => id)).toEqual(["default-claude", made.id]);
});

it.each([
  [{ id: "a:b" }, 'Provider instance id must not contain ":".'],
  [{ displayName: "x".repeat(121) }, "Too big"],
])("refuses %o", (input, problem) => {
  const { error } = ProviderInstanceInputSchema.safeParse({ ...CLAUDE, ...input });
  expect(error?.issues[0]?.message).toContain(problem);
});

it("finds everything again after a restart, beside what was there from the beginning", async () => {
  const path = join(tempFolder(), "external", "instances.json");
  const store = await openStore(path);
  // Saves nothing by itself. The new state gets into the file because the next call writes the
  // whole list.
  store.setEnabled("default-claude", true);
  const made = await store.upsertAndPersist(read({ id: "work" }));
  const reopened = await openStore(path);
  expect(reopened.get("work")).toEqual(made);
  expect(reopened.list().map(({ id, enabled }) => [id, enabled])).toEqual([
    ["default-codex", true],
    ["default-claude", true],
    ["work", true],
  ]);
  // The first record is the default for Codex. Its keys must follow the order of the schema,
  // whatever order the object in memory had.
  const [stored] = JSON.parse(readFileSync(path, "utf8"));
  const order = Object.keys(ProviderInstanceSchema.shape).filter((field) => field in stored);
  expect(Object.keys(stored)).toEqual(order);
});

it("sets a damaged file aside before it writes a new one", async () => {
  const folder = tempFolder();
  const path = join(folder, "instances.json");
  const [codex] = new ProviderInstanceStore().list();
  // One good record and one that lacks nearly all its fields. The list is checked as a whole, so
  // "mine" isn't loaded either and just the two defaults remain.
  const damaged = JSON.stringify([{ ...codex, id: "mine" }, { id: "broken" }]);
  writeFileSync(path, damaged);
  const store = await openStore(path);
  expect(store.list()).toHaveLength(2);
  await store.persist();
  // The old text must survive unchanged under its new name, since "mine" could still be recovered
  // from it.
  const aside = readdirSync(folder).find((name) => name.includes("damaged"));
  expect(readFileSync(join(folder, aside!), "utf8")).toBe(damaged);
  // The file written in its place can be read again and holds the two defaults.
  expect((await openStore(path)).list()).toHaveLength(2);
});
