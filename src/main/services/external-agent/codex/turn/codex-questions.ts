/*
 * Carries a question from the program to the user and back. The raw parameters become a list of
 * questions, each question becomes an approval request for either a choice or a typed text, and
 * the answer is then picked from the data that comes back. The question's id links the steps.
 */
import { z } from "zod";
import { isRecord, type PlainRecord } from "../../../../../../shared/values.ts";
import type { RuntimeApprovalRequest } from "../../launch/external-runtime-approval-bridge.ts";

/**
 * A missing id or an option without a label makes the parse throw, while the fields with a catch
 * fall back: a question of 5 becomes "". An empty list of options counts as none, which makes it a
 * typed answer.
 */
const QuestionSchema = z.object({
  id: z.string().min(1),
  header: z.string().optional().catch(undefined),
  question: z.string().catch(""),
  isSecret: z.boolean().catch(false),
  options: z
    .array(z.object({ label: z.string(), description: z.string().optional().catch(undefined) }))
    .nullish()
    .transform((options) => (options?.length ? options : undefined)),
});
export type CodexQuestion = z.infer<typeof QuestionSchema>;

export interface QuestionSetting {
  readonly approvalId: string;
  readonly approvalKind: string;
  readonly prompt: string;
  readonly index: number;
  readonly count: number;
}

/** What the program wants to know. Without a question, what it says is one. */
export function readCodexQuestions({ questions }: PlainRecord, prompt: string): CodexQuestion[] {
  if (!Array.isArray(questions) || questions.length === 0) {
    return [{ id: "answer", question: prompt, isSecret: false, options: undefined }];
  }
  return z.array(QuestionSchema).parse(questions);
}

export function buildCodexQuestionApproval(
  { id, header, question, options }: CodexQuestion,
  { approvalId, approvalKind, prompt, index, count }: QuestionSetting,
): RuntimeApprovalRequest {
  // The index starts at 0: index 1 of 3 reads "question 2 of 3". A single question gives false,
  // and the title falls to the general one unless there is a header.
  const numbered = count > 1 && `External runtime question ${index + 1} of ${count}`;
  return {
    approvalKind,
    title: header || numbered || "External runtime requests user input",
    // A choice shows nothing but its options.
    description: options && question ? `${prompt}\n\n${question}` : prompt,
    ...(options
      ? {
          selectionData: {
            options: options.map(toOption),
            multiple: false,
            minSelections: 1,
            maxSelections: 1,
          },
        }
      : { inputData: { label: question, inputType: "text", required: true } }),
    metadata: {
      provider: "codex",
      approvalId,
      approvalKind,
      questionId: id,
      questionIndex: index,
      questionCount: count,
    },
  };
}

function toOption({ label, description }: NonNullable<CodexQuestion["options"]>[number], position: number) {
  return { id: `option-${position}`, label, value: label, ...(description && { description }) };
}

/** What the user has said to one question, wherever their answer holds it. */
export function readQuestionAnswer(data: unknown, questionId: string): unknown {
  if (!isRecord(data)) return undefined;
  const { answers, inputValue, selectedValues, selectedIds } = data;
  // An answer under the question's own id goes before the single fields. Object.hasOwn keeps an id
  // such as "constructor" from finding an inherited member.
  if (isRecord(answers) && Object.hasOwn(answers, questionId)) return answers[questionId];
  if (typeof inputValue === "string") return inputValue;
  // An empty list gives undefined and so passes on to the ids. If both are empty, the question has
  // no answer.
  return firstOf(selectedValues) ?? firstOf(selectedIds);
}

const firstOf = (list: unknown): unknown => (Array.isArray(list) ? list[0] : undefined);
