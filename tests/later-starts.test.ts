import { expect, it } from "vitest";
import { NavigationRendererChannel } from "../shared/channels/navigation.ts";
import { UserServiceIpcChannel } from "../shared/channels/users.ts";
import { ask } from "./support/ask.ts";
import { itOnDisplay, MAIN_WINDOW_TITLE, startApplication, startOnDisplay } from "./support/start.ts";

itOnDisplay("A second start hands its link to the first, which comes forward", async () => {
  const { display, application, page } = await startOnDisplay();
  display.minimizeActiveWindow();
  await display.waitForActiveWindow(undefined);

  const navigation = page.evaluate(
    (channel) => new Promise((resolve) => window.kestrune.on(channel, resolve)),
    NavigationRendererChannel.URL_NAVIGATION,
  );
  const second = startApplication({
    userDataFolder: application.userDataFolder,
    display: display.name,
    arguments: ["kestrune://open/letters?year=1998"],
  });
  expect(await second.ended, second.output).toBe(0);
  expect(await navigation).toMatchObject({ route: "/letters", params: { year: "1998" } });
  await display.waitForActiveWindow(MAIN_WINDOW_TITLE);
});

it("What the user was told is saved is there after the application was killed", async () => {
  const killed = startApplication();
  const user = { userId: "default", displayName: "Ada" };
  const answer = await ask(await killed.mainPage(), UserServiceIpcChannel.UPDATE_USER_PROFILE, user);
  killed.process.kill("SIGKILL");
  expect(answer).toMatchObject({ success: true });
  await killed.ended;

  const page = await startApplication({ userDataFolder: killed.userDataFolder }).mainPage();
  expect(await ask(page, UserServiceIpcChannel.GET_USER_PROFILE, user)).toMatchObject({
    success: true,
    data: { user: { displayName: "Ada" } },
  });
});
