import type { CDPSession } from "puppeteer-core";

/** Runs a script in a page or worker and answers its value once that is there; fails as the script does. */
export async function evaluate(session: CDPSession, expression: string): Promise<unknown> {
  const { result, exceptionDetails } = await session.send(
    "Runtime.evaluate",
    { expression, awaitPromise: true, returnByValue: true },
    // A script may wait for the user, who takes any time.
    { timeout: 0 },
  );
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
  return result.value;
}
