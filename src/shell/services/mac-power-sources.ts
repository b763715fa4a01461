/*
 * Describes three programs of macOS whose printed lines become power notices. Each entry pairs a
 * command with a factory for its line reader; whoever runs the command passes the lines to one
 * reader in their order. The observer script covers sleep, shutdown, login, lock and temperature,
 * while the two pmset logs add the supply and the processor's speed limit.
 */
import { createSupplyReader, type PowerNotice, type PowerSource } from "./power-source.ts";

// Prints the name of each notice that the workspace, the login session or the processor's temperature sends.
const OBSERVER_SCRIPT = `
ObjC.import("AppKit");
const output = $.NSFileHandle.fileHandleWithStandardOutput;
ObjC.registerSubclass({
  name: "KestruneObserver",
  methods: {
    "receive:": {
      types: ["void", ["id"]],
      implementation(notice) {
        const line = notice.name.js + " " + $.NSProcessInfo.processInfo.thermalState + "\\n";
        output.writeData($(line).dataUsingEncoding($.NSUTF8StringEncoding));
      },
    },
  },
});
const observer = $.KestruneObserver.alloc.init;
function observe(center, names) {
  for (const name of names) center.addObserverSelectorNameObject(observer, "receive:", name, $());
}
observe($.NSWorkspace.sharedWorkspace.notificationCenter, [
  "NSWorkspaceWillSleepNotification",
  "NSWorkspaceDidWakeNotification",
  "NSWorkspaceWillPowerOffNotification",
  "NSWorkspaceSessionDidBecomeActiveNotification",
  "NSWorkspaceSessionDidResignActiveNotification",
]);
observe($.NSDistributedNotificationCenter.defaultCenter, ["com.apple.screenIsLocked", "com.apple.screenIsUnlocked"]);
observe($.NSNotificationCenter.defaultCenter, ["NSProcessInfoThermalStateDidChangeNotification"]);
$.NSRunLoop.currentRunLoop.run;
`;

/**
 * Keys are the names exactly as the script prints them. A name observed there but absent here is
 * dropped without a word, except for the thermal one, which the reader handles itself.
 */
const NOTICES: Readonly<Record<string, PowerNotice>> = {
  NSWorkspaceWillSleepNotification: ["suspend", undefined],
  NSWorkspaceDidWakeNotification: ["resume", undefined],
  NSWorkspaceWillPowerOffNotification: ["shutdown", undefined],
  NSWorkspaceSessionDidBecomeActiveNotification: ["login-active", undefined],
  NSWorkspaceSessionDidResignActiveNotification: ["login-inactive", undefined],
  "com.apple.screenIsLocked": ["lock", undefined],
  "com.apple.screenIsUnlocked": ["unlock", undefined],
};

/**
 * The position is the number that the script prints: 2 gives "serious".
 */
const THERMAL_STATES = ["nominal", "fair", "serious", "critical"];

/**
 * The tests take these entries by position, so a new order has to be followed there.
 */
export const MAC_POWER_SOURCES: readonly PowerSource[] = [
  {
    command: "osascript",
    args: ["-l", "JavaScript", "-e", OBSERVER_SCRIPT],
    createReader: () => (line) => {
      // Every line ends with the thermal state, whatever the notice, but it is used for the
      // thermal notice alone.
      const [name = "", thermalState] = line.split(" ");
      if (name !== "NSProcessInfoThermalStateDidChangeNotification") return NOTICES[name];
      return ["thermal-state", { state: THERMAL_STATES[Number(thermalState)] ?? "unknown" }];
    },
  },
  {
    command: "pmset",
    args: ["-g", "pslog"],
    createReader() {
      // Made per reader, because it remembers the last supply: a new run must take its first line
      // as the starting state, not as a change.
      const readSupply = createSupplyReader();
      return (line) => {
        const [, supply] = /drawing from '(AC|Battery|UPS) Power'/.exec(line) ?? [];
        // A UPS counts as battery, so going from Battery to UPS announces nothing.
        return supply ? readSupply(supply === "AC") : undefined;
      };
    },
  },
  {
    command: "pmset",
    args: ["-g", "thermlog"],
    createReader: () => (line) => {
      const [, limit] = /CPU_Speed_Limit\s*=\s*(\d+)/.exec(line) ?? [];
      // Tested while still a string: "0" is truthy, so a limit of 0 percent is announced too.
      return limit ? ["speed-limit", { limitPercent: Number(limit) }] : undefined;
    },
  },
];
