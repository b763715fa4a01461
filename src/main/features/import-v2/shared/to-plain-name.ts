/** The same for a file that a browser has numbered because there was one of its name: "Travel (1).enex". */
export function toPlainName(fileName: string): string {
  return fileName
    .normalize("NFC")
    .toLowerCase()
    .replace(/ ?\(\d+\)(?=(?:\.[^.]*)?$)/, "");
}
