/*
 * Checks what can be learned afterwards about the assistant's answers, with model services that
 * reply from scripts in the tests. The first test holds one conversation, then compares the
 * figures on the page with the databases on disk and has an answer compared, checked and asked
 * again. In the second, the model itself looks back through tools, where a source closed since
 * must stay hidden and a judgement must wait for consent. Scripted replies are taken from the
 * front of arrays, so the order of the questions decides who gets which.
 */
import { join } from "node:path";
import Database from "better-sqlite3";
import { expect, it, onTestFinished } from "vitest";
import { ObservabilityIpcChannel } from "../shared/channels/observability.ts";
import type { ThreadDashboard } from "../shared/observability/thread-dashboard.ts";
import { wait } from "../src/main/libs/wait.ts";
import type { ModelReply } from "../src/main/services/agent/testing/model-reply.ts";
import { ModelServices } from "../src/main/services/agent/testing/model-services.ts";
import { ask } from "./support/ask.ts";
import { importNotes } from "./support/import-notes.ts";
import { openSecureStorage } from "./support/open-secure-storage.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";

const SEARCH = { name: "vault_search_lexical", input: { query: "basil" } };
const usage = { input: 10_000, output: 1000 };
/**
 * A string, because the judging model replies with text that holds JSON. Its score of 0.9 is what
 * the page later shows as "Grade: A".
 */
const VERDICT = JSON.stringify({
  dimensions: { clarity: { score: 0.9, rationale: "Short and plain." } },
  overall_rationale: "It says what was asked.",
});

it("A conversation tells what it took, its answers can be compared, and one can be checked", {
  timeout: 150_000,
}, async () => {
  // One question takes two requests: the first is answered with the tool call, the second, which
  // brings the tool's result, with the text.
  const toBasil: ModelReply[] = [
    { calls: [SEARCH], usage },
    { text: "Beside the tomatoes.", usage },
  ];
  // The first reply breaks off. When the question is sent again the array is empty, and the whole
  // answer is given instead.
  const toSage: ModelReply[] = [{ text: "By the", ending: "cut" }];
  // The newest question is looked for first, because a request can carry the earlier ones of its
  // conversation too. With basil on top, a request about thyme that also holds the first question
  // would end up there. The rubric comes before them all, since a judgement can quote a question.
  const services = await ModelServices.start(({ sent }) => {
    if (sent.includes("RUBRIC:")) return { text: VERDICT, usage };
    // This reply never ends by itself, so the answer is still running when it is stopped below.
    if (sent.includes("And mint?")) return { text: [], ending: "never" };
    if (sent.includes("Where is sage?")) {
      return toSage.shift() ?? { text: "By the well.", usage };
    }
    if (sent.includes("Where is thyme?")) return { text: "By the door.", usage };
    // A request that matches nothing, or one about basil after its replies are used up, gets an
    // empty reply.
    return (sent.includes("Where is basil?") && toBasil.shift()) || {};
  });
  onTestFinished(() => services.close());
  services.localModels = [];
  const application = startApplication({ environment: services.environment });
  const ada = new Person(await application.mainPage());
  await settleIn(ada);
  await openSecureStorage(ada.page);
  await ada.click("link", "Ask");
  await ada.click("button", "Add key for OpenAI");
  await ada.fill("Your key for OpenAI", "sk-of-ada");
  await ada.press("Enter");
  await ada.read("Goes to OpenAI");
  for (const [question, answer] of [
    ["Where is basil?", "Beside the tomatoes."],
    ["Where is thyme?", "By the door."],
    ["Where is sage?", "By the well."],
  ] as const) {
    await ada.click("textbox", "Message");
    await ada.type(question);
    await ada.press("Enter");
    await ada.read(answer);
  }
  await ada.click("textbox", "Message");
  await ada.type("And mint?");
  await ada.press("Enter");
  // Stopping before the request has reached the service could leave this call out of the count of
  // six below.
  const isAsked = () => services.requests.some(({ sent }) => sent.includes("And mint?"));
  await expect.poll(isAsked, { timeout: 15_000 }).toBe(true);
  await ada.click("button", "Stop the answer");
  await ada.read("Stopped");

  await ada.click("button", "About this conversation");
  await ada.read("Time for an answer");
  await ada.read("Tools it used");
  await ada.read("Read for the latest answer");
  // The last piece of the address's hash is the id of the conversation.
  const threadId = new URL(ada.page.url()).hash.split("/").at(-1);
  const { data } = (await ask(ada.page, ObservabilityIpcChannel.DASHBOARD, { threadId })) as {
    data: ThreadDashboard;
  };
  // Reads a single value from a database that the running application has open too, therefore
  // read-only and closed again at once. With `pluck`, `get` gives the first column itself instead
  // of a row.
  const look = (name: string, query: string) => {
    const path = join(application.userDataFolder, "config", "database", name);
    const database = new Database(path, { readonly: true });
    const found = database.prepare(query).pluck().get() as number;
    database.close();
    return found;
  };
  // The page and the receipts have to agree on the cost; four digits allow a difference of less
  // than 0.00005.
  const paid = look("agent-receipts.db", "SELECT sum(cost_usd) FROM agent_run_receipts");
  expect(data.quickStats.estimatedCostUsd).toBeCloseTo(paid, 4);
  // Two calls for basil, one for thyme, two for sage with its broken reply, and the stopped one
  // for mint make six. Only basil used a tool.
  expect(data.quickStats).toMatchObject({ llmCallCount: 6, toolCallCount: 1 });

  await ada.click("button", "More for this answer");
  await ada.click("menuitem", "Compare with another answer");
  await ada.read("Only this one used tools.");
  await ada.press("Escape");
  await ada.click("button", "More for this answer");
  await ada.click("menuitem", "Check this answer");
  // Who gets the data and that it costs something is told before "Check it" sends anything.
  await ada.read("OpenAI gets all of that. That costs");
  await ada.click("button", "Check it");
  await ada.read("It says what was asked.");
  await ada.read("Grade: A");
  expect(look("actors.db", "SELECT count(*) FROM usage_tracking WHERE model = 'gpt-5.4'")).toBe(1);
  await ada.click("button", "Done");
  // The grade took the place of the form, and leads back to where that was opened.
  await expect
    .poll(() => ada.page.evaluate(() => document.activeElement?.ariaLabel))
    .toBe("More for this answer");

  // The question goes on in a conversation of its own, which begins with no cost.
  toBasil.push({ text: "Now in the pot.", usage });
  // The new reply is reached only if the request holds none of the later questions, as the handler
  // looks for those first.
  await ada.click("button", "Ask again");
  await ada.read("Now in the pot.");
  // This is the usage of one reply. Had the new conversation taken over the earlier calls, the
  // number would be higher.
  await ada.read("10,000 tokens read");
  await ada.click("button", "More for this answer");
  await ada.click("menuitem", "Compare with another answer");
  await ada.read("Beside the tomatoes.");
  await ada.press("Escape");

  // As after a month.
  const events = new Database(join(application.userDataFolder, "config", "database", "eventstore.db"));
  // The other events stay, so the answer is still shown, but without its steps and tool calls a
  // check is refused.
  events.exec("DELETE FROM events WHERE type LIKE 'agent.step.%' OR type LIKE 'agent.tool.%'");
  events.close();
  await ada.click("button", "More for this answer");
  await ada.click("menuitem", "Check this answer");
  await ada.read("This can’t be checked any more");
});

it("Looking back, a model reads nothing that is closed by now, and has no other one read anything unasked", {
  timeout: 150_000,
}, async () => {
  // Judgements don't take from this array, so they can't shift the replies meant for the
  // conversation. Once it is empty, the answer is "Yes."
  const replies: ModelReply[] = [];
  const services = await ModelServices.start(({ sent }) =>
    sent.includes("RUBRIC:") ? { text: VERDICT } : (replies.shift() ?? { text: "Yes." }),
  );
  onTestFinished(() => services.close());
  const ada = new Person(await startApplication({ environment: services.environment }).mainPage());
  await settleIn(ada);
  await openSecureStorage(ada.page);
  await ada.click("link", "Settings");
  await ada.click("link", "Models");
  await ada.click("button", "Add key for OpenAI");
  await ada.fill("Your key for OpenAI", "sk-of-ada");
  await ada.press("Enter");
  await ada.find("switch", "GPT-5.5");
  await importNotes(ada, "Letters", { "gate.md": "The word for the gate is heron." });
  /** Gives what the model has read in the end. */
  const say = async (question: string, ...answer: readonly ModelReply[]) => {
    // Queued before the question is sent, as each request takes the next reply. With a call and a
    // text, the first request gets the call, and the second, which holds the tool's result, gets
    // the text.
    replies.push(...answer);
    await ada.click("textbox", "Message");
    await ada.type(question);
    await ada.press("Enter");
    await ada.read((answer.at(-1) as { text: string }).text);
    // By now the last text is on the page, so the latest request is the one that carried the
    // tool's result.
    return services.requests.at(-1)!.sent;
  };
  const call = (name: string, input: object): ModelReply => ({ calls: [{ name, input }] });

  await ada.click("link", "Ask");
  const search = call("vault_search_lexical", { query: "gate" });
  // Shows that the word does reach the model while the source is open; without this, its absence
  // later would mean little.
  expect(await say("How do I get in?", search, { text: "There is a word." })).toContain("heron");
  await ada.click("link", /^Letters/, "right");
  await ada.click("menuitem", "About");
  await ada.click("switch", "The assistant may read this");
  await ada.read("For the assistant this source doesn’t exist.");
  await ada.click("link", "Ask");
  // In a new conversation the earlier messages aren't sent along, so "heron" could only come back
  // through the tool.
  await ada.click("link", "New");
  const lookBack = (type: string) => call("agent_introspect_query", { type });
  const seen = await say("What was found?", lookBack("agent.tool.result"), { text: "Nothing of that." });
  // The earlier search itself is found, by the name of its tool, while the text it gave back is
  // withheld.
  expect(seen).toContain("vault.search.lexical");
  expect(seen).not.toContain("heron");

  const ends = await say("When was that?", lookBack("agent.execution.completed"), { text: "Just now." });
  // Takes each id once, in the order of first appearance. `\W+` skips whatever quotes and colons
  // stand between, so `executionId":"ab-1"` gives `ab-1`. The first id belongs to the conversation
  // before, and is refused below; the second is one of this conversation.
  const runs = [...new Set(Array.from(ends.matchAll(/executionId\W+([\w-]+)/g), ([, id]) => id!))];
  const grade = (runId = "") => call("agent_eval_judge", { runId, rubricId: "research-answer-quality-v1" });
  const refused = await say("How good was the first?", grade(runs[0]), { text: "I can’t tell." });
  expect(refused).toContain("Only earlier answers of this conversation can be checked");
  // Not awaited here: the answer comes only after "Allow" is clicked below, so waiting at this
  // point would never end.
  const graded = say("And the second?", grade(runs[1]), { text: "Very good." });
  await ada.read("GPT-5.5 (OpenAI)");
  const judgements = () => services.requests.filter(({ sent }) => sent.includes("RUBRIC:"));
  // A question that has just come ignores clicks.
  await wait(700);
  // Has to be looked at before the click, as it shows that nothing went out while the question was
  // open.
  expect(judgements()).toEqual([]);
  await ada.click("button", "Allow");
  await graded;
  // The lengths of the arrays are compared too, so this also means that exactly one judgement was
  // made.
  expect(judgements()).toMatchObject([{ service: "openai" }]);
});
