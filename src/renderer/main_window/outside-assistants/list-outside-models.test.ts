/*
 * Checks which models listOutsideModels offers for a single assistant, one table row for each
 * rule: a chosen model goes before those that are on, and these before the first of the rest. The
 * last two rows are about the model of the conversation.
 */
import { expect, it } from "vitest";
import type { ProviderInstance } from "../../../../shared/external-agent/provider-instance.ts";
import type { AvailableCatalogModel } from "../../../../shared/models/model-catalog-curation.ts";
import { listOutsideModels } from "./list-outside-models.ts";

const CODEX = { id: "codex-1", providerKind: "codex" } as ProviderInstance;

/**
 * Tied to the assistant by executionTargetId, without which the list would pass it over. Off
 * unless stated.
 */
const toModel = (providerModelId: string, enabled = false): AvailableCatalogModel => ({
  key: `external-codex:${providerModelId}`,
  runtime: "external-codex",
  providerModelId,
  enabled,
  displayName: providerModelId,
  executionTargetId: CODEX.id,
  source: "live",
  authenticated: true,
  recommended: enabled,
});

const NEW_ONES = [toModel("a"), toModel("b")];

// Each row: title, models in the catalog, changes to the assistant, model of the conversation,
// expected ids. "external:codex-1:c" names this assistant, so "c" is added though the catalog is
// empty; "external:claude-1:c" names another and adds nothing.
it.each<[string, AvailableCatalogModel[], Partial<ProviderInstance>, string | undefined, string[]]>([
  ["those that are on", [toModel("a"), toModel("b", true)], {}, undefined, ["b"]],
  ["the only one that the user wants", [toModel("a"), toModel("b", true)], { model: "a" }, undefined, ["a"]],
  ["one where all are too new to be known", NEW_ONES, {}, undefined, ["a"]],
  ["that of the conversation before the program was asked", [], {}, "external:codex-1:c", ["c"]],
  ["nothing of another assistant", [], {}, "external:claude-1:c", []],
])("offers %s", (_, models, changes, modelOfConversation, offered) => {
  const catalog = { models, curation: { userEnabled: [], userDisabled: [], customModels: [] } };
  const listed = listOutsideModels(catalog, [{ ...CODEX, ...changes }], modelOfConversation);
  expect(listed.map(({ providerModelId }) => providerModelId)).toEqual(offered);
});
