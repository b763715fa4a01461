/*
 * Learns of power and session changes on Windows from a PowerShell process that runs for as long
 * as it is followed. The script prints one word per line, and the reader made by `createReader`
 * turns that word into a notice or into nothing.
 */
import { createSupplyReader, type PowerNotice, type PowerSource } from "./power-source.ts";

/**
 * The supply is printed once before the loop, so the reader knows the starting state. `Wait-Event`
 * leaves an event in the queue; without `Remove-Event` the loop would receive the same one
 * forever. "StatusChange" doesn't say what has changed, so the supply is read anew.
 */
const OBSERVER_SCRIPT = `
Add-Type -AssemblyName System.Windows.Forms
function Write-Supply { [Console]::Out.WriteLine([System.Windows.Forms.SystemInformation]::PowerStatus.PowerLineStatus) }
Register-ObjectEvent ([Microsoft.Win32.SystemEvents]) PowerModeChanged -SourceIdentifier Power
Register-ObjectEvent ([Microsoft.Win32.SystemEvents]) SessionSwitch -SourceIdentifier Session
Write-Supply
while ($true) {
  $change = Wait-Event
  Remove-Event -EventIdentifier $change.EventIdentifier
  if ($change.SourceIdentifier -eq "Session") { [Console]::Out.WriteLine($change.SourceEventArgs.Reason) }
  elseif ($change.SourceEventArgs.Mode -eq "StatusChange") { Write-Supply }
  else { [Console]::Out.WriteLine($change.SourceEventArgs.Mode) }
}
`;

/**
 * Words that are missing here, such as other reasons for a session switch, give undefined and so
 * no notice.
 */
const NOTICES: Readonly<Record<string, PowerNotice>> = {
  Suspend: ["suspend", undefined],
  Resume: ["resume", undefined],
  SessionLock: ["lock", undefined],
  SessionUnlock: ["unlock", undefined],
};

export const WINDOWS_POWER_SOURCE: PowerSource = {
  command: "powershell.exe",
  // In its default mode it would have to serve a message loop to hear of anything.
  args: ["-NoProfile", "-NonInteractive", "-MTA", "-Command", OBSERVER_SCRIPT],
  createReader() {
    const readSupply = createSupplyReader();
    return (line) => {
      if (line === "Online" || line === "Offline") return readSupply(line === "Online");
      return NOTICES[line];
    };
  },
};
