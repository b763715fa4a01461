/*
 * Asks one question and checks that a result looked up in the background shows up in the open
 * conversation without further input. The model service tells the lookup's own requests by phrases
 * in their prompts and gives the scripted replies to all others, in order. The imported notes are
 * both many and long, so that the result is long, too.
 */
import { expect, it, onTestFinished } from "vitest";
import type { ModelReply } from "../src/main/services/agent/testing/model-reply.ts";
import { ModelServices } from "../src/main/services/agent/testing/model-services.ts";
import { KNOWLEDGE_QUERY_WORKFLOW_ID } from "../src/main/services/agent/workflows/knowledge-query/create-knowledge-query-workflow.ts";
import { FEW_SHOT_SQL_EXAMPLES } from "../src/main/services/agent/workflows/knowledge-query/few-shot-sql-examples.ts";
import { importNotes } from "./support/import-notes.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";

/** Longer than a question that has just come ignores clicks. */
const SETTLED_MS = 700;

it("What the assistant looks up for later appears in the open conversation by itself, however long it is", {
  timeout: 120_000,
}, async () => {
  // The query is the first example with another search term and a higher limit. replace leaves a
  // text alone in which it finds nothing, so both changes depend on the wording of that example.
  const sql = FEW_SHOT_SQL_EXAMPLES[0].sql
    .replace("machine learning", "credit card")
    .replace("LIMIT 10", "LIMIT 25");
  const workflow = {
    workflowId: KNOWLEDGE_QUERY_WORKFLOW_ID,
    input: { userQuery: "Where is my credit card?" },
  };
  // Used up from the front: the first reply starts the workflow, the second is what the user reads
  // in the meantime.
  const replies: ModelReply[] = [
    { calls: [{ name: "agent_executeWorkflow", input: workflow }] },
    { text: "I am looking it up." },
  ];
  // The lookup's prompts are recognised before the script is touched, so they can't use up a reply
  // that is meant for the conversation, whatever order the requests come in.
  const services = await ModelServices.start(({ sent }) => {
    if (sent.includes("You write SQL")) return { text: JSON.stringify({ sql }) };
    // So the sources themselves have to do.
    if (sent.includes("RELEVANT BLOCKS")) return { refusal: "provider-down" };
    return replies.shift() ?? { text: "Nothing else." };
  });
  onTestFinished(() => services.close());
  const ada = new Person(await startApplication({ environment: services.environment }).mainPage());
  await settleIn(ada);
  // As many notes as the query's limit, each with the searched words. The filler has 18 characters
  // and comes 40 times, so each note has over 720 and all of them together over 18,000.
  const bills = Array.from({ length: 25 }, (_, day) => [
    `Bill ${day + 1}.md`,
    `Day ${day + 1}, paid by credit card. ${"Bread and butter. ".repeat(40)}`,
  ]);
  await importNotes(ada, "Bills", Object.fromEntries(bills));
  await ada.click("link", "Ask");
  await ada.read("Stays on this computer");
  await ada.click("textbox", "Message");
  await ada.type("Where is my credit card?");
  await ada.press("Enter");
  await ada.find("button", "Allow");
  // Counted from the moment that the button has been found, since it is then that the question has
  // just come.
  await new Promise((resolve) => setTimeout(resolve, SETTLED_MS));
  await ada.click("button", "Allow");
  await ada.read("I am looking it up.");
  await ada.read("Here are the top 25 results");
  // One question leads to one lookup, so the result can't be owed to a second try.
  expect(services.requests.filter(({ sent }) => sent.includes("You write SQL"))).toHaveLength(1);
});
