/** Does one piece of work after the other in a thread, and gives up what takes too long: some texts would take for ever. */
export class PatientWorker<Task, Answer> {
  readonly #start: () => Worker;
  readonly #patienceMs: number;
  #worker: Worker | undefined;
  #latest: Promise<unknown> = Promise.resolve();

  constructor(start: () => Worker, patienceMs: number) {
    this.#start = start;
    this.#patienceMs = patienceMs;
  }

  /** The answer, unless there was none in time. */
  ask(task: Task): Promise<Answer | undefined> {
    const answer = this.#latest.then(() => this.#work(task));
    this.#latest = answer;
    return answer;
  }

  #work(task: Task): Promise<Answer | undefined> {
    const { promise, resolve } = Promise.withResolvers<Answer | undefined>();
    this.#worker ??= this.#start();
    const worker = this.#worker;
    const giveUp = () => {
      worker.terminate();
      this.#worker = undefined;
      resolve(undefined);
    };
    const timer = setTimeout(giveUp, this.#patienceMs);
    worker.onerror = giveUp;
    worker.onmessage = ({ data }: MessageEvent<Answer | undefined>) => resolve(data);
    worker.postMessage(task);
    return promise.finally(() => clearTimeout(timer));
  }
}
