import { it } from "vitest";
import { Application } from "./application.ts";
import { Person } from "./person.ts";

/** For a test of an application whose user has come through the welcome. Each attempt has one of its own. */
export const itForAda = it
  // biome-ignore lint/correctness/noEmptyPattern: the test runner reads it
  .extend("application", async ({}, { onCleanup }) => {
    const application = new Application();
    onCleanup(() => application.stop());
    return application;
  })
  .extend("ada", async ({ application }) => {
    const ada = new Person(await application.mainPage());
    await settleIn(ada);
    return ada;
  });

/** The quickest way through the welcome. */
export async function settleIn(ada: Person): Promise<void> {
  await ada.fill("What should we call you?", "Ada");
  await ada.click("button", "Continue");
  await ada.find("heading", "Your vault");
  await ada.click("button", "Continue");
  await ada.click("button", "Look around first");
  await ada.find("link", "Home");
}
