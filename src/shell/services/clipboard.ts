import { randomUUID } from "node:crypto";
import type { ShellClipboard, ShellImage } from "../api/shell.ts";
import type { OriginServer } from "../browser/origin-server.ts";
import { EncodedImage } from "./encoded-image.ts";
import type { HiddenPage } from "./hidden-page.ts";

const CONTENTS_PATH = "/clipboard-contents/";
/** Messages carry more than that ever more slowly, and much more ends the browser. */
const LARGE_TEXT_CHARS = 1_000_000;

/** The system's clipboard, reached through a page of ours. */
export class Clipboard implements ShellClipboard {
  readonly #page: HiddenPage;
  // The page fetches them: messages carry megabytes slowly.
  readonly #contents = new Map<string | undefined, Uint8Array>();

  constructor(page: HiddenPage, server: OriginServer) {
    this.#page = page;
    server.serveBelow(CONTENTS_PATH, ({ url }, response) => {
      response.writeHead(200, { "cache-control": "no-store" }).end(this.#contents.get(url));
    });
  }

  writeText(text: string): Promise<void> {
    if (text.length <= LARGE_TEXT_CHARS) {
      return this.#page.run((content) => navigator.clipboard.writeText(content), text);
    }
    return this.#offer(Buffer.from(text), (path) =>
      this.#page.run(async (source) => {
        const bytes = await (await fetch(source)).arrayBuffer();
        // Otherwise a mark at the beginning would be lost.
        const content = new TextDecoder("utf-8", { ignoreBOM: true }).decode(bytes);
        await navigator.clipboard.writeText(content);
      }, path),
    );
  }

  readText(): Promise<string> {
    return this.#page.run(() => navigator.clipboard.readText());
  }

  /** Rejects when the image is damaged. */
  writeImage(image: ShellImage): Promise<void> {
    return this.#offer(image.bytes, (path) => this.#copyImage(path));
  }

  #copyImage(path: string): Promise<void> {
    return this.#page.run(async (source) => {
      const picture = await createImageBitmap(await (await fetch(source)).blob());
      const canvas = document.createElement("canvas");
      canvas.width = picture.width;
      canvas.height = picture.height;
      canvas.getContext("2d")!.drawImage(picture, 0, 0);
      // "toBlob" would wait for a moment of leisure, which takes a second in a hidden page.
      const png = await (await fetch(canvas.toDataURL("image/png"))).blob();
      await navigator.clipboard.write([new ClipboardItem({ "image/png": png })]);
    }, path);
  }

  async #offer(content: Uint8Array, copy: (path: string) => Promise<void>): Promise<void> {
    const path = CONTENTS_PATH + randomUUID();
    this.#contents.set(path, content);
    await copy(path).finally(() => this.#contents.delete(path));
  }

  async readImage(): Promise<ShellImage> {
    const dataAddress = await this.#page.run(async () => {
      const items = await navigator.clipboard.read();
      const picture = await items.find((item) => item.types.includes("image/png"))?.getType("image/png");
      if (!picture) return "data:,";
      const reader = new FileReader();
      const read = new Promise((resolve) => {
        reader.onload = resolve;
      });
      reader.readAsDataURL(picture);
      await read;
      return reader.result as string;
    });
    return new EncodedImage(dataAddress);
  }
}
