/*
 * Drives the parser from outside, with small plugins that fail, rename or answer late. A failed
 * run comes back as a result whose success is false, while a wrong configuration throws from the
 * constructor. Several tests use both process and processSync, which must agree on the outcome but
 * name some failures by different error types.
 */
import { expect, it } from "vitest";
import { EmailParser } from "./email-parser.ts";
import type { EmailParserConfigInput } from "./email-parser-config.ts";
import type { EmailParserPlugin } from "./email-parser-plugin.ts";

const failing: EmailParserPlugin = {
  name: "failing",
  transform() {
    throw new Error("broken");
  },
};

/**
 * Replaces the whole content, so its text in the result proves that the run went on and that the
 * failure next to it didn't undo its work.
 */
const renaming: EmailParserPlugin = {
  name: "renaming",
  priority: 1,
  transform: (tree) => ({ ...tree, children: [{ type: "text", value: "renamed" }] }),
};

it("runs plugins by priority, and equal ones as they were added", async () => {
  const plugin = (name: string, priority?: number): EmailParserPlugin => {
    return { name, priority, transform: async (tree) => tree };
  };
  // The plugin "b" is handed over as a factory with its arguments, the others as finished objects.
  // It shares priority 80 with "a", so the order of adding decides between them.
  const parser = new EmailParser().use(plugin("last")).use(plugin("a", 80)).use(plugin, "b", 80);
  const copy = parser.clone().use(plugin("first", 90));
  const orderOf = async (used: EmailParser) =>
    (await used.process("<p>x")).data?.processingInfo.pluginExecutionOrder;
  // Checked after the copy got its extra plugin: "first" must not turn up in the parser that was
  // cloned.
  expect(await orderOf(parser)).toEqual(["a", "b", "last"]);
  expect(await orderOf(copy)).toEqual(["first", "a", "b", "last"]);
});

const FAILED = "Plugin execution failed: broken";

// The error is recorded under each of these policies. The warning that "warn" and "fallback" add
// costs another 5 points of structure, hence 85 instead of 90.
it.each([
  { policy: "skip", structureScore: 90, warnings: [] },
  { policy: "warn", structureScore: 85, warnings: [`Plugin "failing" failed: ${FAILED}`] },
  {
    policy: "fallback",
    structureScore: 85,
    warnings: [`Plugin "failing" failed, using fallback: ${FAILED}`],
  },
] as const)("goes on after a failing plugin whose policy is $policy", async (expected) => {
  const plugins = { failing: { errorHandling: expected.policy } };
  const parser = new EmailParser({ plugins }).use(failing).use(renaming);
  for (const { data } of [await parser.process("<p>x"), parser.processSync("<p>x")]) {
    expect(data?.ast.children).toEqual([{ type: "text", value: "renamed" }]);
    expect(data?.metadata).toMatchObject({
      processingInfo: { warnings: expected.warnings, errors: [FAILED] },
      qualityMetrics: { structureScore: expected.structureScore },
    });
    // One issue for the error and one for each warning: 1 with "skip", 2 with the others.
    expect(data?.qualityAssessment.issues).toHaveLength(1 + expected.warnings.length);
  }
});

it("ends at a failing plugin whose policy is throw", async () => {
  const parser = new EmailParser({ plugins: { failing: { errorHandling: "throw" } } }).use(failing);
  expect(await parser.process("<p>x")).toMatchObject({
    success: false,
    error: { type: "plugin_error", message: FAILED, details: { plugin: "failing" } },
  });
  // The same failure has another type here than from process, so callers can't rely on
  // "plugin_error" for both.
  expect(parser.processSync("<p>x")).toMatchObject({
    success: false,
    error: { type: "processing_error", message: FAILED },
  });
});

it("can't wait for a plugin when it must answer at once", () => {
  // A plain function that returns a promise, so only the returned value gives it away. Vitest
  // fails a run on an unhandled rejection, which means that processSync must also deal with the
  // promise it can't wait for.
  const slow: EmailParserPlugin = { name: "slow", transform: () => Promise.reject(new Error("late")) };
  expect(new EmailParser().use(slow).processSync("<p>x").data?.processingInfo.errors).toEqual([
    'Plugin execution failed: Plugin "slow" is async but processSync was called. Use process() instead.',
  ]);
});

it("refuses an empty mail", async () => {
  const message = "Validation failed: [html-input-validation] The HTML is empty";
  const parser = new EmailParser();
  expect(await parser.process("")).toMatchObject({
    success: false,
    error: { type: "validation_error", message },
  });
  expect(parser.processSync("")).toMatchObject({
    success: false,
    error: { type: "processing_error", message },
  });
});

it("completes its configuration and refuses a wrong one", () => {
  const { security, globalOptions } = new EmailParser({ security: { maxThreatLevel: "high" } }).getConfig();
  expect(security).toMatchObject({ scanForThreats: true, maxThreatLevel: "high" });
  expect(globalOptions.maxProcessingTime).toBe(10_000);
  // The first is below the minimum of 1000 milliseconds. The second leaves threat scanning at its
  // default of true, which needs sanitization.
  const wrong: EmailParserConfigInput[] = [
    { globalOptions: { maxProcessingTime: 500 } },
    { security: { enableSanitization: false } },
  ];
  for (const config of wrong) {
    expect(() => new EmailParser(config)).toThrow("Invalid EmailParser configuration: ");
  }
});

it("assesses what is left of the mail", () => {
  // One of the four images has a text in its alt attribute, which gives 25. The empty alt counts
  // like a missing one.
  const { data } = new EmailParser().processSync("<p>One two</p><img alt=x><img><img><img alt=''><a></a>");
  expect(data?.metadata.contentMetrics).toMatchObject({ wordCount: 2, imageCount: 4, linkCount: 1 });
  expect(data?.metadata.qualityMetrics).toMatchObject({ accessibilityScore: 25, completenessScore: 100 });
  expect(data?.qualityAssessment).toMatchObject({
    overallScore: 85,
    issues: [{ type: "accessibility" }],
    recommendations: ["Improve accessibility by adding alt text to images"],
  });
  expect(new EmailParser().processSync("<p> ").data?.qualityAssessment.overallScore).toBe(90);
});

// The first case names two programs and shows that Gmail wins. The second needs both "from:" and
// "sent:", the third matches "mail" within "email", and the fourth is found in a comment whatever
// its case.
it.each([
  ["<div class=gmail_quote>from Outlook", "gmail"],
  ["<p>From: a<p>Sent: today", "outlook"],
  ["<p>my email", "apple_mail"],
  ["<!-- Mozilla -->", "thunderbird"],
  ["<p>hello", "unknown"],
])("takes %s for a mail written with %s", (html, client) => {
  expect(new EmailParser().processSync(html).data?.metadata.context.clientInfo).toEqual({ client });
});
