import { type MessagePort, receiveMessageOnPort } from "node:worker_threads";
import { CancellationToken } from "../../../features/import-v2/framework/cancellation-token.ts";
import type { RewindPortAnswer } from "./rewind-task.ts";

/**
 * Hears of a cancellation through the port, also in the middle of work that never waits: whoever asks looks into the port
 * himself. Nobody asks any more once other answers can come.
 */
export class PortCancellation extends CancellationToken {
  readonly #port: MessagePort;

  constructor(port: MessagePort) {
    super();
    this.#port = port;
    port.on("message", (answer: RewindPortAnswer) => this.#take(answer));
  }

  override get cancelled(): boolean {
    this.#look();
    return super.cancelled;
  }

  override throwIfCancelled(): void {
    this.#look();
    super.throwIfCancelled();
  }

  #look(): void {
    const received = receiveMessageOnPort(this.#port) as { readonly message: RewindPortAnswer } | undefined;
    if (received) this.#take(received.message);
  }

  #take(answer: RewindPortAnswer): void {
    if (answer === "cancel") this.cancel("The rewind was cancelled");
  }
}
