import { expect, it } from "vitest";
import { maskSecrets } from "./mask-secrets.ts";

const KEY = "sk-marked-7f3a9c51";

it.each<[unknown, unknown]>([
  [
    { apiKey: 'a"\\', refresh_token: "b", headers: { Authorization: "c" } },
    { apiKey: "[secret]", refresh_token: "[secret]", headers: { Authorization: "[secret]" } },
  ],
  [
    { password: ["a]", "b"], token: "" },
    { password: "[secret]", token: "" },
  ],
  [
    { totalTokens: 12, tokenizer: "bpe", tokens: ["a"] },
    { totalTokens: 12, tokenizer: "bpe", tokens: ["a"] },
  ],
  [{ args: JSON.stringify({ apiKey: "a", n: 1 }) }, { args: JSON.stringify({ apiKey: "[secret]", n: 1 }) }],
  [`Keys:\n${KEY}\tand ${KEY}`, "Keys:\n[secret]\tand [secret]"],
  ["GET https://ada:pass@example.org/?key=a&n=1", "GET https://ada:[secret]@example.org/?key=[secret]&n=1"],
  ["Incorrect API key provided: xai-7f3a9c51d2e8b604", "Incorrect API key provided: [secret]"],
  ["Authorization: Basic YWRhOnBhc3M=", "Authorization: Basic [secret]"],
])("masks the secrets of %j", (value, expected) => {
  expect(JSON.parse(maskSecrets(JSON.stringify(value)))).toEqual(expected);
});
