import { expect, it, onTestFinished } from "vitest";
import { ModelServices } from "../src/main/services/agent/testing/model-services.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";

it("A question that is asked again and taken back leaves its conversation as it was, and so does a deletion", {
  timeout: 120_000,
}, async () => {
  const services = await ModelServices.start(({ sent }) => {
    const question = sent.match(/Sing a song|What about (?:bread|cheese|wine)/g)?.at(-1) ?? "";
    return question.startsWith("Sing") ? { text: "La la", ending: "never" } : { text: `${question}!` };
  });
  onTestFinished(() => services.close());
  const ada = new Person(await startApplication({ environment: services.environment }).mainPage());
  await settleIn(ada);
  const say = async (text: string) => {
    await ada.click("textbox", "Message");
    await ada.type(text);
    await ada.press("Enter");
  };
  const askSecondAgain = async () => {
    const buttons = (await ada.listNodes()).filter(({ name }) => name === "Ask again");
    await (await buttons[1]!.elementHandle())!.click();
  };
  const readAll = async () => {
    for (const topic of ["bread", "cheese", "wine"]) await ada.read(`What about ${topic}!`);
  };
  await ada.click("link", "Ask");
  await ada.read("Stays on this computer");
  for (const topic of ["bread", "cheese", "wine"]) {
    await say(`What about ${topic}`);
    await ada.read(`What about ${topic}!`);
  }
  await ada.click("link", "New");
  await say("Sing a song");
  await ada.read("La la");

  await ada.click("link", /What about bread/);
  await readAll();
  await askSecondAgain();
  await ada.read("Waits until");
  await ada.click("button", "Cancel");
  await readAll();
  const listed = (await ada.listNodes()).filter(
    ({ role, name }) => role === "link" && name?.includes("bread"),
  );
  expect(listed).toHaveLength(1);

  await ada.click("link", /Sing a song/);
  await ada.click("button", "Stop the answer");
  await ada.click("link", /What about bread/);
  await readAll();
  await askSecondAgain();
  await expect.poll(() => ada.page.evaluate(() => document.body.textContent)).not.toContain("wine");
  await ada.read("What about cheese!");
  await ada.click("button", "More for this conversation");
  await ada.click("menuitem", "Delete");
  await ada.find("checkbox", "Also delete 1 earlier version in the archive");
  await ada.click("button", "Delete conversation");
  await expect.poll(() => ada.examine("link", /What about bread/)).toBeUndefined();
  await ada.click("combobox", "Which conversations");
  await ada.click("option", "Archive");
  await ada.click("link", /What about bread/);
  await readAll();
});
