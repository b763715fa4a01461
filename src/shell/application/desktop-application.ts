import { spawn } from "node:child_process";
import { homedir, tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import packageJson from "../../../package.json" with { type: "json" };
import type { NamedLogger } from "../../main/core/logging/named-logger.ts";
import {
  type ApplicationNotices,
  type SchemePrivileges,
  SHELL_PATH_NAMES,
  type ShellApplication,
  type ShellPathName,
} from "../api/application.ts";
import type { Subscribe } from "../api/notice.ts";
import type { ShellWindows } from "../api/window.ts";
import { markProfile } from "../browser/browser-profile.ts";
import { cancellable } from "../notices/cancellable.ts";
import { NoticeHub } from "../notices/notice-hub.ts";
import { type AccountFolder, accountFolders } from "./account-folders.ts";
import { InstanceLock } from "./instance-lock.ts";
import type { Launch } from "./launch-inbox.ts";
import { QuitSequence } from "./quit-sequence.ts";

export type ThemeSource = Parameters<ShellApplication["setThemeSource"]>[0];

/** What the application directs once the browser runs. */
export interface ApplicationScreen {
  readonly windows: ShellWindows;
  setTheme(source: ThemeSource): void;
  /** Ends the browser and keeps what its pages have stored. */
  close(): Promise<void>;
}

const PRODUCT_LINK = "kestrune://";
const PROJECT_FOLDER = fileURLToPath(new URL("../../..", import.meta.url)).replace(/[\\/]$/, "");

type OwnPathName = Exclude<ShellPathName, AccountFolder>;

export class DesktopApplication implements ShellApplication {
  readonly name = "Kestrune";
  readonly version = packageJson.version;
  readonly isPackaged = false;
  readonly resourcesPath = PROJECT_FOLDER;
  readonly on: Subscribe<ApplicationNotices>;

  readonly #logger: NamedLogger;
  readonly #notices: NoticeHub<ApplicationNotices>;
  readonly #quitSequence: QuitSequence;
  readonly #ready = Promise.withResolvers<void>();
  #isReady = false;
  readonly #account: Readonly<Record<AccountFolder, string>>;
  #ownPaths: Readonly<Record<OwnPathName, string>> | undefined;
  #userDataFolder: string | undefined;
  #lockRequest: Promise<boolean> | undefined;
  #lock: InstanceLock | undefined;
  #screen: ApplicationScreen | undefined;
  #theme: ThemeSource = "system";
  #startsAgain = false;

  /** Below the folder `appData`, the application has its own. */
  constructor(logger: NamedLogger, appData: string) {
    this.#logger = logger;
    this.#account = accountFolders({
      platform: process.platform,
      environment: process.env,
      home: homedir(),
      temp: tmpdir(),
      appData,
    });
    this.#notices = new NoticeHub(logger);
    this.on = this.#notices.on;
    this.#quitSequence = new QuitSequence(
      this.#notices,
      () => this.#screen?.windows.all() ?? [],
      () => void this.#end(),
    );
    process.once("exit", () => this.#leave());
  }

  getAppPath(): string {
    return PROJECT_FOLDER;
  }

  getPath(name: ShellPathName): string {
    if (!SHELL_PATH_NAMES.includes(name)) throw new Error(`There is no folder named "${name}".`);
    if (name in this.#account) return this.#account[name as AccountFolder];
    this.#ownPaths ??= this.#findOwnPaths();
    return this.#ownPaths[name as OwnPathName];
  }

  setPath(_name: "userData", folder: string): void {
    if (this.#ownPaths) throw new Error("The user-data folder is in use; it can't change any more.");
    this.#userDataFolder = resolve(folder);
  }

  isReady(): boolean {
    return this.#isReady;
  }

  whenReady(): Promise<void> {
    return this.#ready.promise;
  }

  /** From now on windows may be created. */
  announceReady(): void {
    this.#isReady = true;
    this.#notices.emit("ready", undefined);
    this.#ready.resolve();
  }

  requestLock(): Promise<boolean> {
    this.#lockRequest ??= this.#takeLock();
    return this.#lockRequest;
  }

  hasLock(): boolean {
    return this.#lock !== undefined;
  }

  refuseLaunches(): void {
    this.#lock?.refuseLaunches();
  }

  quit(): void {
    this.#quitSequence.start();
  }

  exit(code = 0): void {
    process.exit(code);
  }

  forgetPages(): void {
    markProfile(this.getPath("userData"));
  }

  relaunch(): void {
    this.#startsAgain = true;
  }

  // Addresses of a scheme are answered at the pages' own origin, which has all of these privileges.
  registerSchemes(schemes: readonly SchemePrivileges[]): void {
    if (this.#isReady) throw new Error("Schemes must be registered before the application is ready.");
    for (const { scheme } of schemes) {
      if (!/^[a-z][a-z0-9+.-]*$/.test(scheme)) throw new Error(`"${scheme}" can't be the name of a scheme.`);
    }
  }

  setThemeSource(source: ThemeSource): void {
    this.#theme = source;
    this.#screen?.setTheme(source);
  }

  /** The browser runs: quitting now closes its windows first. */
  attachScreen(screen: ApplicationScreen): void {
    this.#screen = screen;
    if (this.#theme !== "system") screen.setTheme(this.#theme);
    screen.windows.on("closed", () => {
      if (screen.windows.all().length > 0 || this.#quitSequence.isClosingWindows) return;
      this.#notices.emit("last-window-closed", undefined);
    });
    screen.windows.on("quit-wish", ({ window }) => {
      const wish = cancellable({ window });
      this.#notices.emit("quit-wish", wish);
      if (!wish.cancelled) this.quit();
    });
  }

  /** The system's wish to end the application, at logout for one, is a quit like the user's own. */
  quitOnSignals(): void {
    for (const signal of ["SIGTERM", "SIGINT", "SIGHUP"] as const) process.on(signal, () => this.quit());
  }

  #findOwnPaths(): Record<OwnPathName, string> {
    const userData = this.#userDataFolder ?? join(this.#account.appData, this.name);
    const usesSystemLogs = process.platform === "darwin" && !this.#userDataFolder;
    return {
      userData,
      sessionData: join(userData, "browser"),
      exe: process.execPath,
      module: process.execPath,
      logs: usesSystemLogs ? join(this.#account.home, "Library/Logs", this.name) : join(userData, "logs"),
      crashDumps: join(userData, "crashes"),
    };
  }

  async #takeLock(): Promise<boolean> {
    const launch = { arguments: process.argv, workingDirectory: process.cwd() };
    const onRefusedLaunch = (refused: Launch) => this.#hearOfLaunch(refused);
    this.#lock = await InstanceLock.take(this.getPath("userData"), launch, onRefusedLaunch, this.#logger);
    if (!this.#lock) return false;
    const url = process.argv.find((argument) => argument.startsWith(PRODUCT_LINK));
    // On Windows the application itself looks for a link among its arguments.
    if (url && process.platform !== "win32") this.#notices.emitOrHold("open-url", cancellable({ url }));
    return true;
  }

  #hearOfLaunch(launch: Launch): void {
    this.#notices.emitOrHold("another-instance", launch);
    // There the application lives on without windows, and a new start is how its user asks for one.
    if (process.platform === "darwin") this.#notices.emit("activation", undefined);
  }

  async #end(): Promise<void> {
    await this.#screen
      ?.close()
      .catch((error) => this.#logger.warn("The browser didn't end in good order", { error }));
    process.exit(0);
  }

  #leave(): void {
    this.#lock?.release();
    if (!this.#startsAgain) return;
    const command = [...process.execArgv, ...process.argv.slice(1)];
    spawn(process.execPath, command, { detached: true, stdio: "ignore" }).unref();
  }
}
