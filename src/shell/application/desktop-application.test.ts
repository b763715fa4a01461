import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { describe, expect, it, onTestFinished, vi } from "vitest";
import { SHELL_PATH_NAMES, type ShellPathName } from "../api/application.ts";
import { accountFolders } from "./account-folders.ts";
import { DesktopApplication } from "./desktop-application.ts";

describe("Folders", () => {
  it("are absolute for each of the names, and unknown for others", () => {
    const application = new DesktopApplication(console, "/settings");
    for (const name of SHELL_PATH_NAMES) expect(application.getPath(name)).toMatch(/^(?:\/|[A-Z]:\\)/);
    expect(() => application.getPath("recent" as ShellPathName)).toThrow("recent");
  });

  it("follow another user-data folder, chosen before the first use", () => {
    const application = new DesktopApplication(console, "/settings");
    application.getPath("home");
    application.setPath("userData", "/data/kestrune");
    expect(application.getPath("logs")).toBe(join("/data/kestrune", "logs"));
    expect(() => application.setPath("userData", "/elsewhere")).toThrow();
  });

  it("are found on Linux where the user has moved them", () => {
    const home = mkdtempSync(join(tmpdir(), "kestrune-home-"));
    onTestFinished(() => rmSync(home, { recursive: true }));
    mkdirSync(join(home, "settings"));
    writeFileSync(
      join(home, "settings/user-dirs.dirs"),
      '# comment\nXDG_DOCUMENTS_DIR="$HOME/Ma \\"vie\\""\nXDG_MUSIC_DIR="/mnt/music/"\nXDG_VIDEOS_DIR="relative"\n',
    );
    const appData = join(home, "settings");
    expect(accountFolders({ platform: "linux", environment: {}, home, temp: "/tmp", appData })).toMatchObject(
      {
        documents: join(home, 'Ma "vie"'),
        music: "/mnt/music",
        videos: join(home, "Videos"),
        downloads: join(home, "Downloads"),
      },
    );
  });
});

it("Schemes are registered only before the application is ready", async () => {
  const application = new DesktopApplication(console, "/settings");
  const onReady = vi.fn();
  application.on("ready", onReady);
  application.registerSchemes([{ scheme: "kestrune", secure: true }]);
  application.announceReady();
  await application.whenReady();
  expect(onReady).toHaveBeenCalledOnce();
  expect(() => application.registerSchemes([{ scheme: "late" }])).toThrow("ready");
});
