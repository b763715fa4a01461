import type { ElementHandle, KeyInput, Page, SerializedAXNode } from "puppeteer-core";
import { until } from "./until.ts";

const PATIENCE_MS = 15_000;

/** Uses the window as people do: by what its screens say, and by the names of what is on them. */
export class Person {
  readonly page: Page;

  constructor(page: Page) {
    this.page = page;
  }

  /** Waits until something has this role and name, and isn't busy, as the name of a vault that is still being opened. */
  async find(role: string, name: string | RegExp): Promise<ElementHandle> {
    const find = async () => {
      const node = await this.examine(role, name);
      return node?.busy ? null : node?.elementHandle();
    };
    return (await this.#wait(find, `${role} ${name}`))!;
  }

  /** As soon as it can be used and rests in its place. */
  async click(role: string, name: string | RegExp, button: "left" | "right" = "left"): Promise<void> {
    const click = async () => {
      const node = await this.examine(role, name);
      const element = node?.disabled ? null : await node?.elementHandle();
      if (!(await element?.evaluate(isAtRest))) return false;
      await element!.click({ button });
      return true;
    };
    await this.#wait(click, `${role} ${name} to click`);
  }

  /** Types into a field, in place of what it holds. */
  async fill(field: string, text: string): Promise<void> {
    await this.click("textbox", field);
    await this.press("Control+A");
    await this.type(text);
  }

  type(text: string): Promise<void> {
    return this.page.keyboard.type(text);
  }

  /** One after the other, such as "Control+K" or "Enter". */
  async press(...shortcuts: readonly string[]): Promise<void> {
    for (const shortcut of shortcuts) {
      const keys = shortcut.split("+") as KeyInput[];
      for (const key of keys) await this.page.keyboard.down(key);
      for (const key of keys.reverse()) await this.page.keyboard.up(key);
    }
  }

  /** Drags files and folders over the middle of the window, and lets go of them once it takes them. */
  async drop(...paths: readonly string[]): Promise<void> {
    const session = await this.page.createCDPSession();
    const [x, y] = await this.page.evaluate(() => [innerWidth / 2, innerHeight / 2] as const);
    const data = { items: [], files: [...paths], dragOperationsMask: 1 };
    const drops = await this.page.evaluateHandle(() => {
      const heard: Event[] = [];
      addEventListener("drop", (event) => heard.push(event), { once: true });
      return heard;
    });
    const drop = async () => {
      for (const type of ["dragEnter", "dragOver", "dragOver", "drop"] as const) {
        await session.send("Input.dispatchDragEvent", { type, x, y, data });
      }
      return drops.evaluate(({ length }) => length > 0);
    };
    await this.#wait(drop, "place to drop files");
    await session.detach();
  }

  /** Waits until the window says this, be it further down. */
  async read(text: string): Promise<void> {
    await this.#wait(async () => (await this.#text()).includes(text), `“${text}”`);
  }

  /** Waits until this text is in sight. */
  async see(text: string): Promise<void> {
    const isInSight = async () => (await this.page.$(`::-p-text(${text})`))?.isIntersectingViewport();
    await this.#wait(isInSight, `“${text}” in sight`);
  }

  /** Waits for a progress bar, however short it shows itself. To be called before it can. */
  async watch(progress: string): Promise<void> {
    await this.page.waitForSelector(`[role="progressbar"][aria-label="${progress}"]`);
  }

  /** What a screen reader can tell about something, if it is there. */
  async examine(role: string, name: string | RegExp): Promise<SerializedAXNode | undefined> {
    const isNamed = (node: SerializedAXNode) =>
      typeof name === "string" ? node.name === name : name.test(node.name ?? "");
    return (await this.listNodes()).find((node) => node.role === role && isNamed(node));
  }

  /** All that a screen reader finds. */
  async listNodes(): Promise<SerializedAXNode[]> {
    const root = await this.page.accessibility.snapshot();
    return root ? listBelow(root) : [];
  }

  async #wait<Answer>(look: () => Promise<Answer>, wanted: string): Promise<Answer> {
    try {
      // What has just been found may be gone before it is used.
      return (await until(() => look().catch(() => undefined), PATIENCE_MS))!;
    } catch (cause) {
      const fields = (await this.listNodes()).filter(({ value }) => value !== undefined);
      const typed = fields.map(({ name, value }) => `${name}: ${value}`).join("\n");
      throw new Error(`There is no ${wanted}. The window says:\n${await this.#text()}\n\n${typed}`, {
        cause,
      });
    }
  }

  #text(): Promise<string> {
    // biome-ignore lint/performance/useDomNodeTextContent: what is hidden can't be read
    return this.page.evaluate(() => document.body.innerText);
  }
}

const listBelow = (node: SerializedAXNode): SerializedAXNode[] => [
  node,
  ...(node.children ?? []).flatMap(listBelow),
];

async function isAtRest(element: Node): Promise<boolean> {
  const place = () => JSON.stringify((element as Element).getBoundingClientRect());
  const before = place();
  for (let frame = 0; frame < 2; frame += 1) await new Promise(requestAnimationFrame);
  return place() === before;
}
