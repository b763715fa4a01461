// A worker script for tests: its threads fail once their first task is done.
export default function failingWorker(answer: string): string {
  setTimeout(() => {
    throw new Error("Nobody waits for this.");
  });
  return answer;
}
