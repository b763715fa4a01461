import { realpath, stat } from "node:fs/promises";
import { extname } from "node:path";

/** What Windows, macOS or a Linux desktop runs or installs when it is opened, or what leads to such a file. */
const PROGRAMS: ReadonlySet<string> = new Set([
  ...[".exe", ".com", ".scr", ".pif", ".cpl", ".msc", ".msi", ".msp", ".mst", ".gadget", ".xll"],
  ...[".msix", ".msixbundle", ".appx", ".appxbundle", ".appinstaller", ".application", ".appref-ms"],
  ...[".bat", ".cmd", ".ps1", ".ps1xml", ".psc1", ".psm1", ".vb", ".vbs", ".vbe", ".js", ".jse", ".mjs"],
  ...[".cjs", ".ws", ".wsf", ".wsc", ".wsh", ".sct", ".hta", ".chm", ".hlp", ".reg", ".inf", ".diagcab"],
  ...[".lnk", ".url", ".scf", ".library-ms", ".search-ms", ".searchconnector-ms", ".settingcontent-ms"],
  ...[".jar", ".jnlp", ".sh", ".bash", ".zsh", ".csh", ".ksh", ".fish", ".run", ".bin", ".appimage"],
  ...[".py", ".pyw", ".pyc", ".pyz", ".pyzw", ".pl", ".rb", ".tcl", ".lua", ".desktop"],
  ...[".deb", ".rpm", ".snap", ".flatpak", ".flatpakref", ".apk", ".command", ".tool", ".terminal"],
  ...[".scpt", ".applescript", ".webloc", ".inetloc", ".fileloc", ".mobileconfig", ".shortcut"],
]);

/** On macOS these are folders, or were until they were packed. Others may well be called "three.js". */
const PROGRAM_FOLDERS: ReadonlySet<string> = new Set([
  ...[".app", ".pkg", ".mpkg", ".workflow", ".action", ".scptd", ".prefpane", ".saver", ".osax", ".kext"],
]);

/** Whether the system would start something, going by the ending, as the system does. */
export async function isProgram(path: string): Promise<boolean> {
  const file = await realpath(path).catch(() => path);
  const isFolder = await stat(file).then(
    (stats) => stats.isDirectory(),
    () => false,
  );
  return [path, file]
    .map(endingOf)
    .some((ending) => PROGRAM_FOLDERS.has(ending) || (!isFolder && PROGRAMS.has(ending)));
}

// Windows passes over dots and blanks at the end of a name.
const endingOf = (path: string): string => extname(path.replace(/[. ]+$/, "")).toLowerCase();
