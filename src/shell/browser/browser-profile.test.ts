import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { deleteMarkedProfile, markProfile, prepareProfile } from "./browser-profile.ts";

it("has no browser write down which pages were open, and deletes what it wrote all the same", async () => {
  const folder = mkdtempSync(join(tmpdir(), "kestrune-profile-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const profile = join(folder, "browser", "Default");
  const preferences = join(profile, "Preferences");
  const history = join(profile, "History");
  mkdirSync(profile, { recursive: true });
  writeFileSync(preferences, JSON.stringify({ zoom: 2 }));
  writeFileSync(history, "Where is my diary?");
  await prepareProfile(folder);
  expect(existsSync(history)).toBe(false);
  expect(JSON.parse(readFileSync(preferences, "utf8"))).toEqual({
    zoom: 2,
    history: { saving_disabled: true },
  });

  const icons = join(profile, "Favicons");
  writeFileSync(icons, "#/search?query=diary");
  await prepareProfile(folder);
  expect(existsSync(icons)).toBe(false);

  writeFileSync(preferences, "damaged");
  await prepareProfile(folder);
  rmSync(preferences);
  await prepareProfile(folder);
  expect(JSON.parse(readFileSync(preferences, "utf8"))).toMatchObject({ history: { saving_disabled: true } });
});

it("begins a new folder once the former one was to be deleted, and no other time", async () => {
  const folder = mkdtempSync(join(tmpdir(), "kestrune-profile-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const draft = join(await prepareProfile(folder), "draft");
  writeFileSync(draft, "About my diary");
  deleteMarkedProfile(folder);
  await prepareProfile(folder);
  expect(existsSync(draft)).toBe(true);
  markProfile(folder);
  await prepareProfile(folder);
  expect(existsSync(draft)).toBe(false);
  writeFileSync(draft, "About my next diary");
  await prepareProfile(folder);
  expect(existsSync(draft)).toBe(true);
});
