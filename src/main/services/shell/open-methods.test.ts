import { describe, expect, it, vi } from "vitest";
import { openingCommand } from "./open-with-os-command.ts";
import { runOpenMethods } from "./run-open-methods.ts";

describe("runOpenMethods", () => {
  const works = { name: "works", execute: async () => {} };
  const fails = (reason: string) => ({ name: reason, execute: () => Promise.reject(new Error(reason)) });

  it("stops at the first method that works and remembers the failures before", async () => {
    const unused = { name: "unused", execute: vi.fn() };
    expect(await runOpenMethods("/a", [fails("no program"), works, unused])).toEqual({
      success: true,
      method: "works",
      attemptsLog: [
        { method: "no program", success: false, error: "no program" },
        { method: "works", success: true },
      ],
    });
    expect(unused.execute).not.toHaveBeenCalled();
  });

  it("tells the last failure when none works", async () => {
    const { success, error } = await runOpenMethods("/a", [fails("first"), fails("last")]);
    expect({ success, error }).toEqual({ success: false, error: "last" });
    expect((await runOpenMethods("/a", [])).error).toBe("All open methods failed");
  });
});

describe("openingCommand", () => {
  it("lets no file name add a command of its own", () => {
    expect(openingCommand("C:\\a & calc.txt", "win32")).toEqual({
      program: "cmd",
      args: ["/c", "start", '""', '"C:\\a & calc.txt"'],
    });
    expect(() => openingCommand("C:\\%COMSPEC%", "win32")).toThrow("%");
    expect(openingCommand("/a $(b)", "linux")).toEqual({ program: "xdg-open", args: ["/a $(b)"] });
    expect(openingCommand("/a", "darwin")).toEqual({ program: "open", args: ["/a"] });
  });
});
