import { it } from "vitest";
import { Application } from "./application.ts";
import { Person } from "./person.ts";

/** For the tests of a file, which share it: an application whose user has come through the welcome. */
export const itForAda = it
  // biome-ignore lint/correctness/noEmptyPattern: the test runner reads it
  .extend("application", { scope: "file" }, async ({}, { onCleanup }) => {
    const application = new Application();
    onCleanup(() => application.stop());
    return application;
  })
  .extend("ada", { scope: "file" }, async ({ application }) => {
    const ada = new Person(await application.mainPage());
    await settleIn(ada);
    return ada;
  })
  // Who has lost the window can't try again, and would only hide why the first attempt failed.
  .extend("hasWindow", { auto: true }, ({ ada: { page }, task }) => {
    const hasWindow = !page.isClosed() && page.browser().connected;
    const cause = task.result?.errors?.[0];
    if (!hasWindow && cause) throw cause;
    return hasWindow;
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
