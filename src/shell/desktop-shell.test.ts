import { type ChildProcess, spawn } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from "vitest";

const TIMEOUT_MS = 60_000;

// Says each notice on a line of its own and closes its window when it is told to.
const APPLICATION = `
  const { createDesktopShell } = await import(${JSON.stringify(new URL("./desktop-shell.ts", import.meta.url).href)});
  const say = (name, notice) => console.log("> " + [name, notice?.url ?? notice?.arguments?.at(-1)].join(" ").trim());
  try {
    const { application, windows, announceReady } = await createDesktopShell({
      appData: process.env.FOLDER,
      prepare: (early) => early.setPath("userData", process.env.FOLDER),
    });
    for (const name of ["ready", "last-window-closed", "quit-request", "quit-pending", "final-quit", "another-instance", "open-url"]) {
      application.on(name, (notice) => say(name, notice));
    }
    announceReady();
    const window = await windows.create({ width: 300, height: 200 });
    await window.page.load("data:text/html,<title>Main</title>");
    application.on("another-instance", ({ arguments: given }) => given.at(-1) === "close" && window.close());
    say("shown");
  } catch (error) {
    say(error.code);
    process.exit(error.code === "already-running" ? 0 : 1);
  }
`;

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "kestrune-shell-"));
});
afterEach(() => rmSync(folder, { recursive: true, force: true, maxRetries: 10 }));

function start(argument: string, environment: NodeJS.ProcessEnv = {}) {
  const { DISPLAY: _x11, WAYLAND_DISPLAY: _wayland, ...headless } = process.env;
  const child: ChildProcess = spawn(
    process.execPath,
    ["--input-type=module", "-e", APPLICATION, "--", argument],
    { env: { ...headless, FOLDER: folder, ...environment }, stdio: ["ignore", "pipe", "inherit"] },
  );
  onTestFinished(() => void child.kill("SIGKILL"));
  const heard: string[] = [];
  createInterface(child.stdout!).on("line", (line) => line.startsWith("> ") && heard.push(line.slice(2)));
  const hears = (...lines: string[]) => vi.waitFor(() => expect(heard).toEqual(lines), { timeout: 20_000 });
  const ended = new Promise<number | null>((resolve) => child.once("exit", resolve));
  return { child, hears, ended };
}

it("The application hears of later starts, lives on without windows and quits in order", {
  timeout: TIMEOUT_MS,
}, async () => {
  const first = start("kestrune://search");
  await first.hears("ready", "open-url kestrune://search", "shown");

  const second = start("close");
  expect(await second.ended).toBe(0);
  await second.hears("already-running");
  const soFar = [
    "ready",
    "open-url kestrune://search",
    "shown",
    "another-instance close",
    "last-window-closed",
  ];
  await first.hears(...soFar);

  first.child.kill("SIGTERM");
  expect(await first.ended).toBe(0);
  await first.hears(...soFar, "quit-request", "quit-pending", "final-quit");
});

it("A start without a browser fails with a reason", { timeout: TIMEOUT_MS }, async () => {
  const application = start("", { KESTRUNE_BROWSER: join(folder, "none") });
  expect(await application.ended).toBe(1);
  await application.hears("browser-not-found");
});
