/*
 * Describes a Windows file dialog as a PowerShell run of one fixed script. The question travels as
 * JSON in an environment variable, and the chosen paths come back as JSON on standard output, in
 * UTF-8. Exit code 1 stands for a cancelled dialog.
 */
import type { FileDialogProgram, FileQuestion } from "./file-question.ts";

// The question arrives as data in the environment and is never part of the script's text.
const SCRIPT = `
$ErrorActionPreference = 'Stop'
Add-Type -AssemblyName System.Windows.Forms
[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false
$question = $env:KESTRUNE_FILE_QUESTION | ConvertFrom-Json
if ($question.kind -eq 'folder') {
  $dialog = New-Object System.Windows.Forms.FolderBrowserDialog
  $dialog.Description = $question.title
  if ($question.folder) { $dialog.SelectedPath = $question.folder }
} else {
  if ($question.kind -eq 'save') { $dialog = New-Object System.Windows.Forms.SaveFileDialog }
  else {
    $dialog = New-Object System.Windows.Forms.OpenFileDialog
    $dialog.Multiselect = $question.allowsMany
  }
  $dialog.Title = $question.title
  if ($question.filter) { $dialog.Filter = $question.filter }
  if ($question.folder) { $dialog.InitialDirectory = $question.folder }
  if ($question.name) { $dialog.FileName = $question.name }
}
$owner = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true }
if ($dialog.ShowDialog($owner) -ne 'OK') { exit 1 }
if ($question.kind -eq 'folder') { $paths = @($dialog.SelectedPath) } else { $paths = @($dialog.FileNames) }
ConvertTo-Json -Compress -InputObject $paths
`;

export function windowsDialog(question: FileQuestion): FileDialogProgram {
  const { kind, title, allowsMany, defaultPath = "", filters } = question;
  // For `C:\a\b.txt` the cut is 4, which gives the folder `C:\a` and the name `b.txt`. Without a
  // backslash it is -1: the folder is then empty and the name is the whole text.
  const cut = defaultPath.lastIndexOf("\\");
  // When opening, only an extension in the last part marks a file, so `C:\v1.2\docs` is taken as a
  // folder.
  const isFile = kind === "save" || /\.[^\\.]+$/.test(defaultPath);
  const asked = {
    kind,
    title,
    allowsMany,
    folder: isFile ? defaultPath.slice(0, Math.max(cut, 0)) : defaultPath,
    name: isFile ? defaultPath.slice(cut + 1) : "",
    filter: filters
      .map(({ name, extensions }) => {
        const patterns = extensions.map((extension) => `*.${extension}`).join(";");
        // The dialog reads label and patterns in turn between bars, as in `Images|*.png;*.jpg`, so
        // a bar within a label would shift all that follows.
        return `${name.replaceAll("|", "/")}|${patterns}`;
      })
      .join("|"),
  };
  return {
    program: "powershell.exe",
    args: ["-NoProfile", "-STA", "-EncodedCommand", Buffer.from(SCRIPT, "utf16le").toString("base64")],
    environment: { KESTRUNE_FILE_QUESTION: JSON.stringify(asked) },
    cancelExitCode: 1,
    // The script passes its array as `InputObject`, so even a single path arrives as a list.
    readPaths: (output) => JSON.parse(output),
  };
}
