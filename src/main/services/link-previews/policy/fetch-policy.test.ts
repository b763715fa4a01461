import { describe, expect, it } from "vitest";
import { parseIpv6Address } from "./ip-addresses.ts";
import { mergePolicies, DEFAULT_LINK_PREVIEW_POLICY as POLICY } from "./link-preview-fetch-policy.ts";
import { normalizePreviewUrl } from "./normalize-preview-url.ts";
import { resolveAllowedAddresses } from "./resolve-allowed-addresses.ts";

describe("an address", () => {
  it.each([
    ["Example.ORG/A?q=1#part", "https://example.org/A?q=1"],
    [" HTTP://Example.org ", "http://example.org/"],
  ])("%j becomes %s", (input, url) => {
    expect(normalizePreviewUrl(input, POLICY).href).toBe(url);
  });

  it.each([
    ["  ", "INVALID_URL", "error"],
    ["https://", "INVALID_URL", "error"],
    ["localhost:3000/a", "UNSUPPORTED_PROTOCOL", "blocked"],
    ["file:///etc/passwd", "UNSUPPORTED_PROTOCOL", "blocked"],
    ["https://ada:secret@example.org/", "EMBEDDED_CREDENTIALS", "blocked"],
  ])("%j is refused with %s", (input, code, status) => {
    expect(() => normalizePreviewUrl(input, POLICY)).toThrow(expect.objectContaining({ code, status }));
  });
});

describe("a host", () => {
  const check = (host: string, answers: string[] = [], policy = POLICY) =>
    resolveAllowedAddresses(new URL(`http://${host}/`), policy, async () => answers).catch(
      ({ code, message }) => `${code}: ${message}`,
    );

  it.each([
    "172.32.0.1",
    "100.128.0.1",
    "198.20.0.1",
    "192.88.99.1",
    "[2606:4700::1111]",
    // Networks without IPv4 reach 8.8.8.8 so.
    "[64:ff9b::808:808]",
  ])("%s may be asked", async (host) => {
    expect(await check(host)).toEqual([new URL(`http://${host}`).hostname.replace(/[[\]]/g, "")]);
  });

  it.each([
    "10.1.2.3",
    "172.31.255.255",
    "192.0.2.5",
    "198.19.0.1",
    "100.64.0.1",
    "224.0.0.1",
    "169.254.169.254",
    "[fe80::1]",
    "[fd00::1]",
    "[ff02::1]",
    "[2001:db8::1]",
    "[2001:0:1::1]",
    // Forms that carry 10.0.0.1.
    "[::ffff:10.0.0.1]",
    "[::10.0.0.1]",
    "[::ffff:0:a00:1]",
    "[64:ff9b::a00:1]",
    "[2002:a00:1::]",
  ])("%s is in a private network or reserved", async (host) => {
    expect(await check(host)).toContain("PRIVATE_NETWORK");
  });

  it.each([
    "localhost",
    "kestrune.localhost",
    "127.1",
    "2130706433",
    "0.0.0.0",
    "[::1]",
    "[::]",
    "[::ffff:127.0.0.1]",
    "[64:ff9b::7f00:1]",
  ])("%s is this computer", async (host) => {
    expect(await check(host)).toContain("LOCALHOST");
  });

  it.each([
    [["93.184.215.14", "10.0.0.1"], "PRIVATE_NETWORK: Resolved to private or reserved address: 10.0.0.1"],
    [["fe80::1%eth0"], "PRIVATE_NETWORK: Resolved to private or reserved address: fe80::1%eth0"],
    [["::1"], "LOCALHOST: Resolved to localhost: ::1"],
    [["elsewhere"], "DNS_LOOKUP_FAILED: DNS lookup returned a non-IP address: elsewhere"],
    [[], "DNS_LOOKUP_FAILED: DNS lookup returned no addresses for site.example"],
  ])("that leads to %j is refused", async (answers, refusal) => {
    expect(await check("site.example", answers)).toBe(refusal);
  });

  it("has to be on the one list and not on the other", async () => {
    const policy = mergePolicies(POLICY, {
      allowedHostnames: ["site.example"],
      blockedHostnames: ["ads.site.example"],
    });
    const answers = ["93.184.215.14"];
    expect(await check("www.site.example", answers, policy)).toEqual(answers);
    expect(await check("other-site.example", answers, policy)).toContain("HOST_NOT_ALLOWED");
    expect(await check("ads.site.example.", answers, policy)).toContain("BLOCKED_HOST");
  });
});

it.each([
  ["::", 0n],
  ["::1", 1n],
  ["::ffff:1.2.3.4", 0xffff01020304n],
  ["1::2::3", undefined],
  ["1:2:3:4:5:6:7", undefined],
  ["1:2:3:4:5:6:7:8:9", undefined],
])("reads the IPv6 address %s", (text, value) => {
  expect(parseIpv6Address(text)).toBe(value);
});
