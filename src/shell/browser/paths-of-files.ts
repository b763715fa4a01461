import type { CDPSession } from "puppeteer-core";

/** Where the files of an array in a page lie, as the browser knows it. Those that a script has made lie nowhere. */
export async function pathsOfFiles(page: CDPSession, arrayId: string): Promise<string[]> {
  const { result } = await page.send("Runtime.getProperties", { objectId: arrayId, ownProperties: true });
  const files = result.filter(({ name }) => /^\d+$/.test(name)).map(({ value }) => value!.objectId!);
  const answers = await Promise.all(files.map((objectId) => page.send("DOM.getFileInfo", { objectId })));
  return answers.map(({ path }) => path).filter((path) => path !== "");
}
