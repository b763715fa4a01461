/*
 * Plays recorded program output to the readers for Linux, macOS and Windows and compares the
 * notices they make of it. No program is started: a source's command is never run, and its
 * arguments are only looked at for the Linux session filter. The samples mix lines that matter
 * with noise, so they also show what the readers must pass over.
 */
import { describe, expect, it } from "vitest";
import { linuxPowerSource } from "./linux-power-source.ts";
import { MAC_POWER_SOURCES } from "./mac-power-sources.ts";
import type { PowerSource } from "./power-source.ts";
import { WINDOWS_POWER_SOURCE } from "./windows-power-source.ts";

/**
 * createReader runs once, before the mapping, so a single reader sees all the lines and can carry
 * state from one to the next. Notices without details shrink to their bare name, which keeps the
 * expected lists short.
 */
function noticesIn(source: PowerSource, output: string): unknown[] {
  return output
    .split("\n")
    .map(source.createReader())
    .filter((notice) => notice !== undefined)
    .map(([name, notice]) => (notice ? [name, notice] : name));
}

describe("the programs that report power changes", () => {
  it("are understood on Linux", () => {
    const output = `signal time=1.2 sender=org.freedesktop.DBus -> destination=:1.4 serial=2 path=/org/freedesktop/DBus; interface=org.freedesktop.DBus; member=NameAcquired
   string ":1.4"
signal time=1.2 sender=:1.5 -> destination=(null destination) serial=4 path=/org/freedesktop/login1; interface=org.freedesktop.login1.Manager; member=PrepareForSleep
   boolean true
signal time=1.2 sender=:1.5 -> destination=(null destination) serial=5 path=/org/freedesktop/login1; interface=org.freedesktop.login1.Manager; member=PrepareForSleep
   boolean false
signal time=1.2 sender=:1.5 -> destination=(null destination) serial=7 path=/org/freedesktop/login1/session/_32; interface=org.freedesktop.DBus.Properties; member=PropertiesChanged
   string "org.freedesktop.login1.Session"
   array [
      dict entry(
         string "LockedHint"
         variant             boolean true
      )
      dict entry(
         string "IdleHint"
         variant             boolean true
      )
   ]
   array [
   ]
signal time=1.2 sender=:1.6 -> destination=(null destination) serial=8 path=/org/freedesktop/UPower; interface=org.freedesktop.DBus.Properties; member=PropertiesChanged
   string "org.freedesktop.UPower"
   array [
      dict entry(
         string "OnBattery"
         variant             boolean false
      )
   ]`;
    // Names with dots or colons don't replace the remembered one, and "IdleHint true" has no
    // notice. The first supply seen is announced here, unlike on macOS, because this reader keeps
    // no supply state.
    expect(noticesIn(linuxPowerSource(), output)).toEqual(["suspend", "resume", "lock", "mains"]);
  });

  it("watch only the user's own session on Linux, when it is known", () => {
    // Only a leading digit is escaped: "1" has the code 31 in hexadecimal, so "12" becomes "_312",
    // while "c3" stays as it is.
    expect(linuxPowerSource("12").args.join()).toContain("path='/org/freedesktop/login1/session/_312'");
    expect(linuxPowerSource("c3").args.join()).toContain("path='/org/freedesktop/login1/session/c3'");
  });

  it("are understood on macOS", () => {
    const [observer, supply, processor] = MAC_POWER_SOURCES;
    const observed = [
      "NSWorkspaceWillSleepNotification 0",
      "com.apple.screenIsLocked 0",
      "NSProcessInfoThermalStateDidChangeNotification 2",
    ].join("\n");
    expect(noticesIn(observer!, observed)).toEqual([
      "suspend",
      "lock",
      ["thermal-state", { state: "serious" }],
    ]);
    const supplies = [
      " Now drawing from 'AC Power'",
      " -InternalBattery-0 (id=1)	100%; charged; 0:00 remaining present: true",
      " Now drawing from 'Battery Power'",
      " Now drawing from 'Battery Power'",
      " Now drawing from 'AC Power'",
    ].join("\n");
    // The first AC line only sets the starting state, the line about the battery's charge doesn't
    // match, and the second Battery line changes nothing. That leaves two notices from five lines.
    expect(noticesIn(supply!, supplies)).toEqual(["battery", "mains"]);
    // The tabs and spaces around the name and the equals sign belong to the sample: the pattern
    // has to allow for them.
    expect(noticesIn(processor!, "	CPU_Speed_Limit 	= 80")).toEqual([
      ["speed-limit", { limitPercent: 80 }],
    ]);
  });

  it("are understood on Windows", () => {
    // Three of these lines must stay silent: the first "Online", which is the starting state, the
    // repeated "Offline" and "ConsoleConnect".
    const output = "Online\nSessionLock\nOffline\nOffline\nSuspend\nResume\nSessionUnlock\nConsoleConnect";
    expect(noticesIn(WINDOWS_POWER_SOURCE, output)).toEqual([
      "lock",
      "battery",
      "suspend",
      "resume",
      "unlock",
    ]);
  });
});
