import { availableParallelism } from "node:os";
import { locateWorkerScript } from "../../../../../../core/workers/locate-worker-script.ts";
import { ThreadPool } from "../../../../../../core/workers/thread-pool.ts";
import type { ConvertedHtml } from "./convert-html.ts";

interface WaitingMail {
  readonly html: string;
  readonly resolve: (converted: ConvertedHtml) => void;
  readonly reject: (error: unknown) => void;
}

const MAX_THREADS = 4;
const IDLE_TIMEOUT_MS = 30_000;
/** Waking a thread takes about as long as converting a mail. */
const MAILS_PER_TASK = 8;

/** Converts the HTML of mails in threads. */
export class HtmlThreads {
  static readonly count = Math.min(availableParallelism() - 1, MAX_THREADS);

  readonly #threads = new ThreadPool<readonly string[], ConvertedHtml[]>({
    filename: locateWorkerScript("mail-body-worker.ts"),
    maxThreads: HtmlThreads.count,
    idleTimeout: IDLE_TIMEOUT_MS,
  });
  #waiting: WaitingMail[] = [];

  convert(html: string): Promise<ConvertedHtml> {
    const { promise, resolve, reject } = Promise.withResolvers<ConvertedHtml>();
    // Whoever asks for no more by then is waiting for these.
    if (this.#waiting.length === 0) setImmediate(() => this.#convertWaiting());
    this.#waiting.push({ html, resolve, reject });
    if (this.#waiting.length >= MAILS_PER_TASK) this.#convertWaiting();
    return promise;
  }

  close(): Promise<void> {
    return this.#threads.close();
  }

  #convertWaiting(): void {
    const mails = this.#waiting;
    this.#waiting = [];
    if (mails.length > 0) void this.#run(mails);
  }

  async #run(mails: readonly WaitingMail[]): Promise<void> {
    try {
      const converted = await this.#threads.run(mails.map(({ html }) => html));
      for (const [index, { resolve }] of mails.entries()) resolve(converted[index]!);
    } catch (error) {
      if (mails.length === 1) mails[0]!.reject(error);
      // Only the mail that the thread failed with is to go without.
      else for (const mail of mails) await this.#run([mail]);
    }
  }
}
