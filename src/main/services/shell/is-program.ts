import { open, realpath, stat } from "node:fs/promises";
import { extname } from "node:path";
import { mimeTypeOfExtension } from "../../features/import-v2/shared/known-file-types.ts";

/** What Windows, macOS or a Linux desktop runs or installs when it is opened, or what leads to such a file. */
const PROGRAMS: ReadonlySet<string> = new Set([
  ".exe",
  ".com",
  ".scr",
  ".pif",
  ".cpl",
  ".msc",
  ".msi",
  ".msp",
  ".mst",
  ".gadget",
  ".xll",
  ".msix",
  ".msixbundle",
  ".appx",
  ".appxbundle",
  ".appinstaller",
  ".application",
  ".appref-ms",
  ".bat",
  ".cmd",
  ".ps1",
  ".ps1xml",
  ".psc1",
  ".psm1",
  ".vb",
  ".vbs",
  ".vbe",
  ".js",
  ".jse",
  ".mjs",
  ".cjs",
  ".ws",
  ".wsf",
  ".wsc",
  ".wsh",
  ".sct",
  ".hta",
  ".chm",
  ".hlp",
  ".reg",
  ".inf",
  ".diagcab",
  ".lnk",
  ".url",
  ".scf",
  ".library-ms",
  ".search-ms",
  ".searchconnector-ms",
  ".settingcontent-ms",
  ".jar",
  ".jnlp",
  ".sh",
  ".bash",
  ".zsh",
  ".csh",
  ".ksh",
  ".fish",
  ".run",
  ".appimage",
  ".py",
  ".pyw",
  ".pyc",
  ".pyz",
  ".pyzw",
  ".pl",
  ".rb",
  ".tcl",
  ".lua",
  ".desktop",
  ".deb",
  ".rpm",
  ".snap",
  ".flatpak",
  ".flatpakref",
  ".apk",
  ".command",
  ".tool",
  ".terminal",
  ".msu",
  ".vbscript",
  ".shb",
  ".shs",
  ".job",
  ".ins",
  ".isp",
  ".wsb",
  ".ahk",
  ".au3",
  ".a3x",
  ".xbap",
  ".msh",
  ".ps2",
  ".psc2",
  ".rbw",
  ".pyo",
  ".rdp",
  ".website",
  ".theme",
  ".themepack",
  ".deskthemepack",
  ".appcontent-ms",
  ".diagcfg",
  ".diagpkg",
  ".ade",
  ".mde",
  ".accde",
  ".kdelnk",
  ".tcsh",
  ".flatpakrepo",
  ".afploc",
  ".ftploc",
  ".scpt",
  ".applescript",
  ".webloc",
  ".inetloc",
  ".fileloc",
  ".mobileconfig",
  ".shortcut",
]);

/** On macOS these are folders, or were until they were packed. Others may well be called "three.js". */
const PROGRAM_FOLDERS: ReadonlySet<string> = new Set([
  ".app",
  ".pkg",
  ".mpkg",
  ".workflow",
  ".action",
  ".scptd",
  ".prefpane",
  ".saver",
  ".osax",
  ".kext",
]);

/** Programs for Linux, Windows and macOS, and scripts. Where the ending says nothing, systems go by these bytes. */
const PROGRAM_STARTS: readonly string[] = [
  "#!",
  "\x7fELF",
  "MZ",
  "\xcf\xfa\xed\xfe",
  "\xce\xfa\xed\xfe",
  "\xca\xfe\xba\xbe",
];
const LONGEST_START_BYTES = 4;
/** What importers don't know gets the ending ".bin". */
const SAYS_NOTHING: readonly (string | undefined)[] = [undefined, "application/octet-stream"];

/** Whether the system would start something, going by the ending, as the system does. */
export async function isProgram(path: string): Promise<boolean> {
  const file = await realpath(path).catch(() => path);
  const isFolder = await stat(file).then(
    (stats) => stats.isDirectory(),
    () => false,
  );
  const endings = [path, file].map(endingOf);
  if (endings.some((ending) => PROGRAM_FOLDERS.has(ending))) return true;
  if (isFolder) return false;
  const isUnknown = SAYS_NOTHING.includes(mimeTypeOfExtension(endingOf(file).slice(1)));
  return endings.some((ending) => PROGRAMS.has(ending)) || (isUnknown && (await startsLikeProgram(file)));
}

async function startsLikeProgram(path: string): Promise<boolean> {
  try {
    await using file = await open(path, "r");
    const { buffer, bytesRead } = await file.read(Buffer.alloc(LONGEST_START_BYTES));
    const start = buffer.toString("latin1", 0, bytesRead);
    return PROGRAM_STARTS.some((beginning) => start.startsWith(beginning));
  } catch {
    // Whoever opens it then tells what is wrong with it.
    return false;
  }
}

// Windows passes over dots and blanks at the end of a name.
const endingOf = (path: string): string => extname(path.replace(/[. ]+$/, "")).toLowerCase();
