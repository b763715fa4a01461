import type { ShellClipboard, ShellImage } from "../api/shell.ts";
import type { OriginServer } from "../browser/origin-server.ts";
import { EncodedImage } from "./encoded-image.ts";
import type { HiddenPage } from "./hidden-page.ts";

/** The system's clipboard, reached through a page of ours. */
export class Clipboard implements ShellClipboard {
  readonly #page: HiddenPage;
  readonly #server: OriginServer;

  constructor(page: HiddenPage, server: OriginServer) {
    this.#page = page;
    this.#server = server;
  }

  writeText(text: string): Promise<void> {
    return this.#page.run((content) => navigator.clipboard.writeText(content), text);
  }

  readText(): Promise<string> {
    return this.#page.run(() => navigator.clipboard.readText());
  }

  /** Rejects when the image is damaged. */
  writeImage(image: ShellImage): Promise<void> {
    return this.#page.run(async (address) => {
      const picture = await createImageBitmap(await (await fetch(address)).blob());
      const canvas = document.createElement("canvas");
      canvas.width = picture.width;
      canvas.height = picture.height;
      canvas.getContext("2d")!.drawImage(picture, 0, 0);
      // "toBlob" would wait for a moment of leisure, which takes a second in a hidden page.
      const png = await (await fetch(canvas.toDataURL("image/png"))).blob();
      await navigator.clipboard.write([new ClipboardItem({ "image/png": png })]);
    }, this.#server.lend(image.bytes));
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
