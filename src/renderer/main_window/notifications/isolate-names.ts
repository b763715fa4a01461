import { createElement, Fragment, type ReactNode } from "react";

/** A name that is written from right to left would take the words after it along. */
export function isolateNames(message: string): ReactNode {
  const parts = message.split(/(?<=“)([^“”]+)(?=”)/);
  return createElement(
    Fragment,
    null,
    ...parts.map((part, index) => (index % 2 === 1 ? createElement("bdi", null, part) : part)),
  );
}
