/*
 * Fixes how a user's choices are laid over the raw models and how these choices are stored. The
 * table runs computeEffectiveModels on one shared raw list and compares the targets of the models
 * that are on. The last test drives the curation store over a variable in memory, with a write
 * that can be made to fail, and shows that changes started together are applied in turn.
 */
import { expect, it, vi } from "vitest";
import type { ModelCatalogCuration } from "../../../../../shared/models/model-catalog-curation.ts";
import { liveEntry } from "../sources/build-entries.ts";
import { computeEffectiveModels } from "./compute-effective-models.ts";
import { ModelCatalogCurationStore } from "./model-catalog-curation-store.ts";

const NOTHING: ModelCatalogCuration = { userEnabled: [], userDisabled: [], customModels: [] };

/**
 * The third entry has the key of the first but another provider. The first one wins, yet the third
 * still shows that xai can be reached.
 */
const raw = [
  liveEntry("internal-cloud", "a", { displayName: "A", recommended: true, executionTargetId: "openai:a" }),
  liveEntry("internal-cloud", "b", { displayName: "B", recommended: false, executionTargetId: "xai:b" }),
  liveEntry("internal-cloud", "a", { displayName: "Again", recommended: true, executionTargetId: "xai:a" }),
  liveEntry("external-codex", "c", { displayName: "C", recommended: false, executionTargetId: "instance-1" }),
];
const custom = (
  runtime: "internal-cloud" | "external-codex" | "external-claude",
  providerModelId: string,
) => ({ customModels: [{ runtime, providerModelId }] });

// The id "xai/n" names a provider among the siblings and reaches "xai:n". "maker/n" names none, so
// the whole id goes to the first provider as "openai:maker/n". "google/n" names a provider without
// a sibling and is dropped. A plain "b" shares its key with the listed b but would reach
// "openai:b", so it doesn't switch on "xai:b". Where "internal-cloud:a" is off, the added
// "openai/a" has a key of its own and keeps "openai:a" on.
it.each<[string, Partial<ModelCatalogCuration>, string[]]>([
  ["nothing", {}, ["openai:a"]],
  ["another model on", { userEnabled: ["internal-cloud:b"] }, ["openai:a", "xai:b"]],
  ["one both on and off", { userEnabled: ["internal-cloud:a"], userDisabled: ["internal-cloud:a"] }, []],
  ["a model of its own", custom("internal-cloud", "n"), ["openai:a", "openai:n"]],
  ["one with its provider", custom("internal-cloud", "xai/n"), ["openai:a", "xai:n"]],
  ["one of a provider without a key", custom("internal-cloud", "google/n"), ["openai:a"]],
  ["one with a path", custom("internal-cloud", "maker/n"), ["openai:a", "openai:maker/n"]],
  ["one of a program", custom("external-codex", "n"), ["openai:a", "instance-1"]],
  ["one of a missing program", custom("external-claude", "n"), ["openai:a"]],
  ["one that is listed of another provider", custom("internal-cloud", "b"), ["openai:a"]],
  ["one that is listed by now", custom("internal-cloud", "xai/b"), ["openai:a", "xai:b"]],
  ["one of a program that lists it by now", custom("external-codex", "c"), ["openai:a", "instance-1"]],
  [
    "one that is listed by now off",
    { ...custom("internal-cloud", "xai/b"), userDisabled: ["internal-cloud:b", "internal-cloud:xai/b"] },
    ["openai:a"],
  ],
  [
    "only one of two entries off that reach the same",
    { ...custom("internal-cloud", "openai/a"), userDisabled: ["internal-cloud:a"] },
    ["openai:a"],
  ],
  ["one of which another provider lists the name", custom("internal-cloud", "xai/a"), ["openai:a", "xai:a"]],
  ["its own one off", { ...custom("internal-cloud", "n"), userDisabled: ["internal-cloud:n"] }, ["openai:a"]],
])("A user who chose %s has these models", (_, choices, targets) => {
  const models = computeEffectiveModels(raw, { ...NOTHING, ...choices });
  expect(models.filter(({ enabled }) => enabled).map((model) => model.executionTargetId)).toEqual(targets);
});

it("A model that was added by hand stands under its service’s name once the service lists it", () => {
  // The keys "internal-cloud:b" and "internal-cloud:xai/b" differ, but both reach "xai:b". They
  // become one entry, and the listed one gives the name.
  const models = computeEffectiveModels(raw, { ...NOTHING, ...custom("internal-cloud", "xai/b") });
  expect(models.map(({ displayName }) => displayName)).toEqual(["A", "B", "C"]);
});

it("Changes made at once all count, and one that fails stops no other", async () => {
  // Something that is no curation at all must read as an empty one.
  let stored: unknown = "damaged";
  const write = vi.fn(async (value: unknown) => {
    stored = value;
  });
  const store = new ModelCatalogCurationStore({ read: async () => stored, write });
  expect(await store.read()).toEqual(NOTHING);
  // Holds for one write, so it hits the first change below and spares the others.
  write.mockRejectedValueOnce(new Error("The database is locked"));

  const n = { runtime: "internal-cloud", providerModelId: "n" } as const;
  const m = { ...n, providerModelId: "m" };
  // Started without waiting for each other. Had they all read the same stored value, the last
  // write would have wiped out the added models.
  const changes = await Promise.allSettled([
    store.setCuration({ userEnabled: ["lost"], userDisabled: [] }),
    store.addCustom(n),
    store.addCustom(m),
    store.addCustom({ ...n, displayName: "N" }),
    store.setCuration({ userEnabled: ["internal-cloud:m"], userDisabled: ["internal-cloud:n"] }),
  ]);
  expect(changes.map(({ status }) => status)).toEqual(["rejected", ...Array(4).fill("fulfilled")]);
  // Adding n again replaces it and moves it behind m. Setting the curation swaps both lists of
  // keys and leaves the added models alone, and "lost" went with the failed write.
  expect(stored).toEqual({
    userEnabled: ["internal-cloud:m"],
    userDisabled: ["internal-cloud:n"],
    customModels: [m, { ...n, displayName: "N" }],
  });
  // Taking out n also clears its key from userDisabled, so no choice is left for a model that is
  // gone.
  expect(await store.removeCustom(n)).toEqual({
    userEnabled: ["internal-cloud:m"],
    userDisabled: [],
    customModels: [m],
  });
});
