import type { AnnotatedText } from "../../../../../shared/reading/annotated-text.ts";

/** Chats name what happened in them as "<phone_call>". */
export function sayWhatHappened(content: AnnotatedText): AnnotatedText {
  const text = content.text.replace(/<(\w)(\w+)>/, (_, first: string, rest: string) => {
    return first.toUpperCase() + rest.replaceAll("_", " ");
  });
  return { ...content, text };
}
