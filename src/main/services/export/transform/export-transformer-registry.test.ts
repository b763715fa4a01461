/*
 * Checks the registry together with the stripping fallback and the context factory: how rules
 * replace each other, what decides whether one is used, how configs are merged, and what a context
 * tells about blocks and page paths. The shared factoryParts are spread into each factory and
 * overridden where a case needs it.
 */
import { expect, it, vi } from "vitest";
import { ExportTransformerRegistry } from "./export-transformer-registry.ts";
import { createStrippingFallback } from "./fallback-rules.ts";
import { createWrapRule } from "./rule-families.ts";
import { createTransformContextFactory } from "./transform-context-factory.ts";
import type { TransformConfig, TransformRule } from "./transform-rule.ts";

const STRONG = "-kestrune-strong";
const factoryParts = { targetFormat: "markdown", options: {}, config: {}, datastoreId: "7" };

/**
 * The changes are spread last and so win over what createWrapRule sets.
 */
const createRule = (id: string, changes: Partial<TransformRule> = {}): TransformRule => ({
  ...createWrapRule({ id, annotationType: STRONG, targetFormat: "markdown", prefix: "**", suffix: "**" }),
  ...changes,
});

it("has one rule for each type and format", () => {
  const registry = new ExportTransformerRegistry();
  registry.registerAll([createRule("first"), createRule("second")]);
  registry.setFallback("csv", createStrippingFallback("csv"));
  // Both rules share type and format, so the later one takes the place of the earlier, whose id is
  // then unknown to unregister.
  expect(registry.getRulesForFormat("markdown").map(({ id }) => id)).toEqual(["second"]);
  expect(registry.getDebugSummary()).toEqual({
    ruleCount: 1,
    formats: ["markdown"],
    annotationTypes: [STRONG],
    fallbackFormats: ["csv"],
  });
  expect([registry.unregister("first"), registry.unregister("second")]).toEqual([false, true]);
  // The fallback for csv is still set, but doesn't count as a registered format.
  expect(registry.getRegisteredFormats()).toEqual([]);
});

it.each<[string, TransformConfig, Partial<TransformRule>, string]>([
  ["by default", {}, {}, "**a**"],
  ["not if it is off by default", {}, { enabledByDefault: false }, "a"],
  ["if its group is switched on", { enableGroups: ["formatting"] }, { enabledByDefault: false }, "**a**"],
  ["if another group is switched on", { enableGroups: ["advanced"] }, {}, "**a**"],
  ["not if its group is switched off", { disableGroups: ["formatting"] }, {}, "a"],
  ["if it is chosen itself", { disableGroups: ["formatting"], ruleOverrides: { rule: true } }, {}, "**a**"],
  ["not even with its text", { ruleOverrides: { rule: false } }, { suppressWhenDisabled: true }, ""],
])("uses a rule %s", (_case, config, changes, output) => {
  const registry = new ExportTransformerRegistry();
  registry.register(createRule("rule", changes));
  const context = createTransformContextFactory({ ...factoryParts, config }).createMinimal();
  const annotation = { type: STRONG, start: 0, end: 1, attributes: {}, text: "a" };
  expect(registry.transform(annotation, "markdown", ["a"], context).output).toBe(output);
  // A disabled rule gives the same text with and without a fallback: the stripping one also just
  // joins the children, and none of the cases above switches off its group.
  registry.setFallback("markdown", createStrippingFallback("markdown"));
  expect(registry.transform(annotation, "markdown", ["a"], context).output).toBe(output);
});

it("lets options win over profiles, and later profiles over earlier ones", () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  const profiles = [
    { config: { enableGroups: ["a", "b"], ruleOverrides: { x: true, y: true } } },
    { config: { enableGroups: ["b", "c"], ruleOverrides: { x: false } } },
  ];
  const options = { ruleOverrides: { y: false }, activeProfiles: ["plain-text", "none"] };
  const configOf = (changes: object) =>
    createTransformContextFactory({ ...factoryParts, options, ...changes }).createMinimal().config;
  // Profiles handed in directly take the place of the names in the options, so the unknown "none"
  // gives no warning here. The second profile makes x false, and the options make y false.
  expect(configOf({ profiles })).toEqual({
    enableGroups: ["a", "b", "c"],
    ruleOverrides: { x: false, y: false },
  });
  // This has to stand before the next call, since the spy keeps counting across both.
  expect(warn).not.toHaveBeenCalled();
  expect(configOf({})).toEqual({ disableGroups: ["formatting"], ruleOverrides: { y: false } });
  expect(warn).toHaveBeenCalledWith(
    expect.stringContaining("Unknown export profiles ignored: none. Available"),
  );
});

it("tells rules about the block, and where pages lie", () => {
  const createContext = (targetFormat: string, metadata: string) =>
    createTransformContextFactory({ ...factoryParts, targetFormat, sourceFormat: "roam" }).createForBlock({
      _id: 3,
      source_uid: "uid-3",
      tree_depth: null,
      metadata,
    });
  // "roam" as the source and "roam-json" as the target mean the same format, hence the round trip.
  const context = createContext("roam-json", '{"originalContent":"((x))"}');
  expect(context.currentBlock).toMatchObject({ id: 3, sourceUid: "uid-3", depth: 0 });
  expect([context.isRoundTrip(), context.getOriginalContent()]).toEqual([true, "((x))"]);
  // Original content that isn't a string counts as none.
  const other = createContext("markdown", '{"originalContent":5}');
  expect([other.isRoundTrip(), other.getOriginalContent()]).toEqual([false, null]);
  expect(createContext("markdown", "{damaged").currentBlock.metadata).toEqual({});

  const paths = ["markdown", "html", "roam-json", "enex"].map((format) =>
    createContext(format, "").getPagePath("My Page"),
  );
  expect(paths).toEqual(["./my-page.md", "./my-page.html", "My Page", "my-page"]);
  // 300 letters are cut to 200, while 150 characters of three bytes keep only 78, which is 234
  // bytes in UTF-8, so the number of characters isn't the only limit. CON is a reserved device
  // name on Windows.
  const names = ["  My Page  ", "Q&A: Notes", "Daily Notes 2024?", "x".repeat(300), "CON", "字".repeat(150)];
  expect(names.map((name) => createContext("enex", "").getPagePath(name))).toEqual([
    "my-page",
    "q&a_-notes",
    "daily-notes-2024_",
    "x".repeat(200),
    "_con",
    "字".repeat(78),
  ]);
});
