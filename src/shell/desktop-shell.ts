import { join } from "node:path";
import type { NamedLogger } from "../main/core/logging/named-logger.ts";
import type { ShellApplication } from "./api/application.ts";
import type { Shell } from "./api/shell.ts";
import { ApplicationStartError } from "./application/application-start-error.ts";
import { DesktopApplication } from "./application/desktop-application.ts";
import { deleteHistory, deleteMarkedProfile, locateProfile } from "./browser/browser-profile.ts";
import type { BrowserStartError } from "./browser/browser-start-error.ts";
import type { HelperExtension } from "./browser/helper-extension.ts";
import { OriginServer } from "./browser/origin-server.ts";
import { Schemes } from "./browser/schemes.ts";
import { startBrowser } from "./browser/start-browser.ts";
import { BrowserFilePicker } from "./dialogs/browser-file-picker.ts";
import { DesktopDialogs } from "./dialogs/desktop-dialogs.ts";
import { MessageBoxes } from "./dialogs/message-boxes.ts";
import { PathPrompt } from "./dialogs/path-prompt.ts";
import { QuestionWindows } from "./dialogs/question-windows.ts";
import { SystemOpeners } from "./openers/system-openers.ts";
import { KeyringStorage } from "./secure-storage/keyring-storage.ts";
import { Clipboard } from "./services/clipboard.ts";
import { Displays } from "./services/displays.ts";
import { EncodedImage } from "./services/encoded-image.ts";
import { forgetRemovedData } from "./services/forget-removed-data.ts";
import { HiddenPage } from "./services/hidden-page.ts";
import { Notifications } from "./services/notifications.ts";
import { Power } from "./services/power.ts";
import { DesktopSystem } from "./system/desktop-system.ts";
import { BrowserWindows } from "./windows/browser-windows.ts";
import { EarlyWindows } from "./windows/early-windows.ts";
import { Requests } from "./windows/requests.ts";

/** Until then the first window needs the browser more. */
const FORGETS_AFTER_START_MS = 10_000;

export interface DesktopShellOptions {
  readonly logger?: NamedLogger;
  /** Where the account's programs keep their settings and data. */
  readonly appData: string;
  /** The last moment to choose another user-data folder. */
  readonly prepare?: (application: ShellApplication) => void;
  /** Called when the browser did not start, before it is tried once more. */
  readonly onFailedTry?: (error: BrowserStartError) => void;
  /** Where a development server offers the application's pages. */
  readonly developmentOrigin?: string;
}

export interface DesktopShell extends Shell {
  /** Tells everybody that windows may be created. Schemes must be registered before. */
  announceReady(): void;
  /** Resolves once windows can be shown. Rejects with a `BrowserStartError`, whose message is meant for the user. */
  open(): Promise<void>;
}

/** What only the running browser can do. */
interface Screen {
  readonly helper: HelperExtension;
  readonly windows: BrowserWindows;
  readonly displays: Displays;
  readonly notifications: Notifications;
  readonly clipboard: Clipboard;
  readonly filePicker: BrowserFilePicker;
}

/**
 * Takes the lock and starts the browser, without waiting until that can show windows. Rejects with an
 * `ApplicationStartError` or a `BrowserStartError`, whose messages are meant for the user; "already-running" is none to
 * show, as the running application has been told.
 */
export async function createDesktopShell(options: DesktopShellOptions): Promise<DesktopShell> {
  const { logger = console } = options;
  const application = new DesktopApplication(logger, options.appData);
  options.prepare?.(application);
  if (!(await application.requestLock())) {
    throw new ApplicationStartError("already-running", "Kestrune is running already.");
  }
  application.quitOnSignals();

  const schemes = new Schemes();
  const requests = new Requests(logger);
  const pageFolder = join(application.getAppPath(), "dist/renderer");
  const server = new OriginServer({ schemes, pageFolder, logger });
  await server.listen();
  const { promise: waiting, resolve: onWaiting } = Promise.withResolvers<void>();
  const opening = openScreen({ ...options, logger, application, requests, server, onWaiting });
  // Until then, whatever the caller loads would keep this process too busy to start the browser.
  await Promise.race([waiting, opening]);

  let screen: Screen | undefined;
  const opened = opening.then(
    (found) => {
      screen = found;
      return found;
    },
    // The start ends with the reason that `open` gives: nobody else needs to hear of it.
    () => new Promise<never>(() => {}),
  );
  const requireScreen = () => {
    if (!screen) throw new Error("The browser is still starting.");
    return screen;
  };
  const windows = new EarlyWindows(opened.then((found) => found.windows));
  const questions = new QuestionWindows(windows, requests);
  const messageBoxes = new MessageBoxes(questions);
  const pathPrompt = new PathPrompt(questions, messageBoxes, application.getPath("home"));
  const openers = new SystemOpeners(logger);
  const power = new Power(
    { call: async (work, ...args) => (await opened).helper.call(work, ...args) },
    logger,
  );
  process.once("exit", () => power.shutdown());
  return {
    application,
    announceReady: () => application.announceReady(),
    open: async () => void (await opening),
    whenOpen: async () => void (await opened),
    windows,
    requests,
    schemes,
    dialogs: new DesktopDialogs(
      messageBoxes,
      async (question) =>
        question.kind === "file" ? (await opened).filePicker.pick(question) : pathPrompt.ask(question),
      answersOfTests(application),
    ),
    openers,
    get clipboard() {
      return requireScreen().clipboard;
    },
    image: (source) => new EncodedImage(source),
    get notifications() {
      return requireScreen().notifications;
    },
    get displays() {
      return requireScreen().displays;
    },
    power,
    system: new DesktopSystem(openers),
    secureStorage: new KeyringStorage(() => join(application.getPath("userData"), "secure-storage.key")),
  };
}

interface ScreenOptions extends DesktopShellOptions {
  readonly logger: NamedLogger;
  readonly application: DesktopApplication;
  readonly requests: Requests;
  readonly server: OriginServer;
  /** Called when there is nothing left to do but wait for the browser. */
  readonly onWaiting: () => void;
}

async function openScreen(options: ScreenOptions): Promise<Screen> {
  const { application, requests, server, logger, developmentOrigin } = options;
  const { browser, helper } = await startBrowser({
    userDataFolder: application.getPath("userData"),
    origin: server,
    isPackaged: application.isPackaged,
    logger,
    onWaiting: options.onWaiting,
    onFailedTry: options.onFailedTry,
  });
  browser.onLost(() => {
    logger.error("The browser ended by itself", { said: browser.output });
    application.quit();
  });
  const [windows, displays] = await Promise.all([
    BrowserWindows.open({
      process: browser,
      helper,
      server,
      requests,
      logger,
      developmentOrigin,
      preparesFirst: true,
    }),
    Displays.watch(helper),
  ]);
  const userDataFolder = application.getPath("userData");
  const page = new HiddenPage(browser, helper);
  const storage = { helper, page, profileFolder: locateProfile(userDataFolder), developmentOrigin, logger };
  // At the end of a session, the system ends the browser before we can ask it.
  setTimeout(() => void forgetRemovedData(storage), FORGETS_AFTER_START_MS).unref();
  application.attachScreen({
    windows,
    setTheme: (source) => windows.setTheme(source),
    close: async () => {
      await forgetRemovedData(storage);
      await browser.close();
      deleteHistory(userDataFolder);
      deleteMarkedProfile(userDataFolder);
    },
  });
  return {
    helper,
    windows,
    displays,
    notifications: new Notifications(helper, browser),
    clipboard: new Clipboard(page, server),
    filePicker: new BrowserFilePicker(browser, windows),
  };
}

function answersOfTests({ isPackaged }: ShellApplication): string | undefined {
  return !isPackaged && process.env.KESTRUNE_E2E === "1" ? process.env.KESTRUNE_E2E_DIALOGS : undefined;
}
