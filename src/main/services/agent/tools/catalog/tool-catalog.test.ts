/*
 * Checks how an agent's tools are catalogued and then searched. The first group looks at which
 * actions get into the index and at the reason given for each that does not. The second group
 * shares one index, built from six sample actions, among its tests; ranking, the search called by
 * a model and the search by pattern all read from it, and none may change it.
 */
import { describe, expect, it } from "vitest";
import { z } from "zod";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import type { ActionDefinition } from "../../../action-registry/action-definition.ts";
import { ActionRegistry } from "../../../action-registry/action-registry.ts";
import { applyActionDefaults } from "../../../action-registry/prepare-action-definition.ts";
import { testAction } from "../../../action-registry/testing/test-action.ts";
import { buildToolCatalogIndex } from "./build-tool-catalog-index.ts";
import { executeClientToolSearch } from "./execute-client-tool-search.ts";
import { findToolsByPattern } from "./find-tools-by-pattern.ts";
import { rankToolCatalog } from "./rank-tool-catalog.ts";

OTelLoggerFactory.setLogLevel("error");

/**
 * The searches below lean on these exact words: "appointments" and "backup" stand only in tags,
 * "iCalendar" only in the description of a parameter. Rewording one can change which tool comes
 * first.
 */
const ACTIONS: readonly Partial<ActionDefinition>[] = [
  { id: "mail.search", name: "Search Mail", description: "Find messages by their words" },
  { id: "mail.get.byIds", name: "Get Mail", description: "Get messages with these ids" },
  { id: "mail.archive", name: "Archive Mail", description: "Put messages away", sideEffectClass: "write" },
  { id: "mail.createDraft", name: "Draft Mail", description: "Write messages", sideEffectClass: "write" },
  { id: "calendar.list", name: "List Events", description: "What happens on a day", tags: ["appointments"] },
  {
    id: "calendar.export",
    name: "Export Events",
    description: "Save a calendar",
    tags: ["backup"],
    sideEffectClass: "write",
    inputSchema: z.object({ format: z.string().describe("Such as iCalendar") }),
  },
];

function catalogOf(actions = ACTIONS, options = {}) {
  const registry = new ActionRegistry();
  for (const action of actions) registry.register(testAction(action));
  return buildToolCatalogIndex(registry, options);
}

describe("the catalog of an agent's tools", () => {
  it("says what was left out, and why", () => {
    const vaultId = z.string();
    const refined = z.object({ vaultId }).refine(() => true);
    // Each of the three further actions drops out in its own way. The second would be called
    // "mail_" and 64 letters, which makes 69 characters where a provider's name may have 64.
    const actions = [
      ...ACTIONS,
      { id: "mail.hidden", agentExposable: false },
      { id: `mail.${"a".repeat(64)}` },
      { id: "mail.refined", vaultScoped: true, inputSchema: refined },
    ];
    const index = catalogOf(actions, {
      // mail.archive fails both this filter and the choice of ids, and the filter's reason is the
      // one reported. The choice takes ids in either spelling, mail_search or mail.refined.
      actionIdFilter: (id: string) => id !== "mail.archive",
      toolIds: ["mail_search", "mail.refined"],
      searchableToolIds: ["calendar.list"],
    });
    // calendar.list comes first although it was registered later, so the order is not that of
    // registration.
    expect(index.entries.map(({ actionId, searchable }) => [actionId, searchable])).toEqual([
      ["calendar.list", true],
      ["mail.search", false],
    ]);
    // Nine actions went in: two became entries and seven stand here, so none is lost without a
    // reason. The cut shortens just the long id; mail.createDraft has exactly 16 characters.
    expect(index.skipped.map(({ actionId, reason }) => `${actionId.slice(0, 16)}: ${reason}`)).toEqual([
      "mail.get.byIds: filtered",
      "mail.archive: agent-not-visible",
      "mail.createDraft: filtered",
      "calendar.export: filtered",
      "mail.hidden: filtered",
      "mail.aaaaaaaaaaa: invalid-provider-name",
      "mail.refined: vault-schema-unsafe",
    ]);
    // These numbers do not simply count the reasons above: four actions read "filtered", yet
    // configFilteredCount is 3.
    expect(index.availabilityCounts).toEqual({
      globalCount: 8,
      agentVisibleCount: 7,
      configFilteredCount: 3,
      vaultSchemaUnsafeCount: 1,
      cataloguedCount: 2,
    });
    expect(index.getByOpenAIName("mail", "search")).toBe(index.getByProviderName("mail_search"));
  });

  it("keeps none of two tools that a model could not tell apart", () => {
    // Dots turn into underscores, so the first two ids would both be called mail_get_all.
    const actions = ["mail.get.all", "mail.get_all", "mail.list"].map((id) =>
      applyActionDefaults(testAction({ id })),
    );
    const index = buildToolCatalogIndex({
      discover: () => actions as never,
      getDefinition: (id) => actions.find((action) => action.id === id),
    });
    expect(index.entries.map(({ actionId }) => actionId)).toEqual(["mail.list"]);
    // Both skipped tools name the first of the pair as the prior one, even the first one itself.
    const collision = { reason: "provider-name-collision", priorActionId: "mail.get.all" };
    expect(index.skipped.slice(0, 2)).toMatchObject([
      { actionId: "mail.get.all", ...collision },
      { actionId: "mail.get_all", ...collision },
    ]);
  });
});

describe("a search for tools", () => {
  const index = catalogOf();
  const find = (query: string, options = {}) => rankToolCatalog(index, query, options);

  it.each([
    ["find mails with certain words", "mail.search"],
    ["put a mail away", "mail.archive"],
    ["create a mail", "mail.createDraft"],
    ["get the mail with this id", "mail.get.byIds"],
    ["my appointments", "calendar.list"],
    ["save as icalendar format", "calendar.export"],
    ["nightly backup", "calendar.export"],
    ["back up my calendar", "calendar.export"],
    ["Mail_Archive", "mail.archive"],
  ])("%s: %s", (query, actionId) => {
    // "Mail_Archive" shows how spelling drops out: it is normalized to "mail archive", as is the
    // id mail.archive, and so earns the bonus for an exact match.
    expect(find(query).matches[0]?.actionId).toBe(actionId);
  });

  it("holds back what changes something from whoever only asks", () => {
    // Both calendar actions have "Events" in their names, but calendar.export writes, and the
    // question asks for no change.
    const { matches, diagnostics } = find("what events are there");
    expect(matches.map(({ actionId }) => actionId)).toEqual(["calendar.list"]);
    expect(diagnostics.skipped).toContainEqual({
      actionId: "calendar.export",
      providerName: "calendar_export",
      reason: "mutation-intent-mismatch",
    });
  });

  it("tells what became of the tools that somebody expected", () => {
    const expectedActionIds = ["mail.search", "mail.archive", "calendar.list", "mail.send"];
    // mail.archive is reported as filtered because it is listed as eager. calendar.list exists but
    // was not picked, and mail.send is in no catalog.
    const options = { expectedActionIds, eagerActionIds: ["mail.archive"], limit: 1 };
    const { matches, diagnostics } = find("search mail", options);
    // The exact match comes from the name: "Search Mail" becomes "search mail", whereas the id
    // gives "mail search".
    expect(matches).toMatchObject([
      { actionId: "mail.search", reasons: ["exact-id-or-name", "action-id", "domain"] },
    ]);
    expect(diagnostics.unavailable).toEqual([
      { actionId: "mail.archive", reason: "filtered" },
      { actionId: "calendar.list", reason: "not-selected" },
      { actionId: "mail.send", reason: "not-found" },
    ]);
    // A negative limit has to give nothing; a bare slice(0, -1) would return all but the last hit.
    expect(find("mail", { limit: -1 }).matches).toEqual([]);
    expect(find("what is the").matches).toEqual([]);
  });

  it.each([
    [{ goal: "search mail", limit: 9 }, ["mail_search", "mail_get_byIds"]],
    [{ arguments: { query: "search mail", limit: 1 }, call_id: "1" }, ["mail_search"]],
    [{ limit: 1 }, []],
    [{ goal: "mail", limit: "many" }, []],
  ])("by a model itself, with %j, gives %j", (args, names) => {
    const allowedActionIds = ["mail.search", "mail.get.byIds", "calendar.list"];
    // The goal may stand at the top or as a query under "arguments". A missing goal or a limit
    // that is no number yields an empty list instead of an error, and asking for 9 gives no more
    // than the 2 of the options.
    const { tools } = executeClientToolSearch(index, args, { limit: 2, allowedActionIds });
    expect(tools.map(({ name }) => name)).toEqual(names);
  });

  it("by pattern never takes long, whatever the pattern", () => {
    const byPattern = (pattern: string) =>
      findToolsByPattern(index.entries, pattern, 2)?.map((entry) => entry.actionId);
    // Upper case finds lower case, and the hits do not follow the order of the alternatives.
    expect(byPattern("MAIL\\.(search|archive)")).toEqual(["mail.archive", "mail.search"]);
    // With nested repeats before something that cannot match, a backtracking engine tries about
    // twice as many splits for each further letter.
    expect(byPattern("^(([a-z .])+)+$!")).toEqual([]);
    // Undefined tells a pattern that cannot be read from one that matches nothing.
    expect(byPattern("(")).toBeUndefined();
  });
});
