import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { ModelServices } from "../src/main/services/agent/testing/model-services.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";

it("A model that takes in 4,096 tokens knows what was said before, beside all that Kestrune tells it", async () => {
  const summary =
    "Ada wants to know all of narwhals: where they live, what they eat, how they hunt under the ice, and where they are on each day.";
  let answer = "In the cold bay, and under the ice.";
  // The variable is read anew at each request, so assigning another answer later changes what the
  // model says from then on. Requests for a summary get the fixed one.
  const services = await ModelServices.start(({ sent }) => ({
    text: sent.includes("Summarize this") ? summary : answer,
  }));
  onTestFinished(() => services.close());
  services.runningModels = new Map([["qwen3-8b", 4096]]);
  const ada = new Person(await startApplication({ environment: services.environment }).mainPage());
  await settleIn(ada);
  await ada.click("link", "Ask");
  await ada.read("Stays on this computer");
  // Sends a message and returns the request that carried it. That is the one in which the text
  // closes a JSON string and its object, so a request that quotes it in the middle of other text
  // does not count. The wait for “Send” lets the answer end before the next question.
  const say = async (text: string) => {
    await ada.click("textbox", "Message");
    await ada.type(text);
    await ada.press("Enter");
    // Summaries may be written meanwhile.
    const findAsked = () => services.requests.find(({ sent }) => sent.includes(`${text}"}`))?.sent;
    await expect.poll(findAsked, { timeout: 15_000 }).toBeDefined();
    await ada.find("button", "Send");
    return findAsked();
  };
  await say("My name is Ada.");
  await say("Where do narwhals live?");
  await say("What do they eat?");
  // The pattern also fixes the order: everything said so far still fits, the first answer
  // included.
  expect(await say("And who am I?")).toMatch(/My name is Ada.*narwhals live.*cold bay.*they eat.*who am I/);
  answer =
    "They are in the bay then, below the ice. There they dive for halibut and squid all day long. ".repeat(2);
  // Eight rounds with longer answers outgrow the window. From some round on the summary may take
  // the place of the first message, but one of the two has to be there, and no answer may be cut.
  for (let day = 1; day <= 8; day += 1) {
    const sent = await say(`Where are they on day ${day}?`);
    expect(sent).toMatch(/My name is Ada|Ada wants to know/);
    expect(sent).not.toContain("Only a part stands here");
  }

  const tides = join(tempFolder(), "tides.txt");
  writeFileSync(tides, "High tide is at six.");
  await ada.drop(tides);
  await ada.find("button", "Remove tides.txt");
  await say("When is it deep enough for them?");
  // Even with a file in the conversation, the question just before and its answer have to remain.
  expect(await say("And for a boat?")).toMatch(/deep enough for them.*in the bay then.*for a boat/);

  // About 3,700 characters in a single answer. It is too much to be sent whole beside the rest, so
  // its beginning is kept and a mark tells of the cut.
  answer = "They dive for halibut under the ice, where nobody hears them. ".repeat(60);
  await say("How do they hunt?");
  expect(await say("And in summer?")).toMatch(
    /Ada wants to know.*They dive for halibut.*\[Only a part stands here\.\].*in summer/,
  );
});
