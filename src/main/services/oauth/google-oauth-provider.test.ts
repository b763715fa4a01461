/*
 * Runs GoogleOAuthProvider against a small HTTP server on this computer. answerWith sets what the
 * server replies, and form keeps the body of the latest request. Both are shared by the whole
 * module, so a test has to set its answer before it calls the provider, and the tests cannot run
 * side by side.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { GoogleOAuthProvider } from "./google-oauth-provider.ts";
import type { OAuthStorage } from "./oauth-storage.ts";

const REDIRECT_URI = "http://localhost:3344/oauth2/google";

let answer: { status: number; body: string };
let form: string;
let provider: GoogleOAuthProvider;

/**
 * The body is read to its end before the answer goes out, so form is complete once a call of the
 * provider has settled.
 */
const server = createServer(async (request, response) => {
  form = await text(request);
  response.writeHead(answer.status).end(answer.body);
});

beforeAll(async () => {
  // Port 0 lets the system choose a free port, so the address is known only after the server
  // listens.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  // One address will do for all four, since the server looks at neither path nor method.
  const endpoints = { auth: address, token: address, revoke: address, userInfo: address };
  const config = { clientId: "kestrune", redirectUri: REDIRECT_URI };
  // No test reaches the storage, so an empty object is enough.
  provider = new GoogleOAuthProvider({ config, endpoints }, {} as OAuthStorage);
});

beforeEach(() => {
  vi.spyOn(console, "error").mockImplementation(() => {});
});

afterAll(() => {
  server.close();
});

/**
 * A string is sent as it is, which allows bodies that are not JSON.
 */
const answerWith = (body: unknown, status = 200) => {
  answer = { status, body: typeof body === "string" ? body : JSON.stringify(body) };
};

describe("GoogleOAuthProvider", () => {
  it("asks for a refresh token and for Google's own names of the scopes", async () => {
    const drive = "https://www.googleapis.com/auth/drive";
    // The verifier and challenge of RFC 7636, appendix B.
    const verifier = "dBjftJeZ4CVP-mB92K27uhbUJU1p1r_wW1gFWFOEjXk";
    const url = await provider.getAuthUrl(["email", drive, "other"], "the-state", verifier);
    // The short name email is lengthened, while the full Drive name and the unknown one pass
    // unchanged. A space joins the three.
    expect(provider.parseQueryParams(url)).toEqual({
      client_id: "kestrune",
      redirect_uri: REDIRECT_URI,
      response_type: "code",
      scope: `https://www.googleapis.com/auth/userinfo.email ${drive} other`,
      state: "the-state",
      code_challenge: "E9Melhoa2OwvFrEMTJguCHaoeK1t8URWbuGJSstw-cM",
      code_challenge_method: "S256",
      access_type: "offline",
      prompt: "consent",
    });
  });

  it("takes what an answer leaves out from what is known", async () => {
    answerWith({ access_token: "new" });
    // toEqual overlooks properties that are undefined, such as expiresAt and idToken here.
    expect(await provider.exchangeCodeForTokens("code", "verifier")).toEqual({
      accessToken: "new",
      tokenType: "Bearer",
    });
    expect(form).not.toContain("client_secret");
    expect(await provider.refreshAccessToken("kept")).toMatchObject({
      accessToken: "new",
      refreshToken: "kept",
    });
    // Without a configured secret the refresh sends the field empty, whereas the exchange above
    // leaves it out.
    expect(form).toBe("client_id=kestrune&client_secret=&refresh_token=kept&grant_type=refresh_token");
  });

  // The first three rows show the order in which a reason is sought. The last two have a good
  // status but an unusable body; the lookahead matches only if the message does not repeat the
  // token.
  it.each([
    [
      "the description",
      { error: "invalid_grant", error_description: "Code expired" },
      400,
      /- Code expired$/,
    ],
    ["the error's name", { error: "invalid_grant" }, 400, /400 Bad Request - invalid_grant$/],
    ["the text of another answer", "<h1>Busy</h1>", 503, /- <h1>Busy<\/h1>$/],
    ["no token that a broken answer holds", "access_token=secret", 200, /^(?!.*secret)/],
    ["that the token is missing", {}, 200, /access_token$/],
  ])("fails an exchange with %s", async (_what, body, status, message) => {
    answerWith(body, status);
    await expect(provider.exchangeCodeForTokens("code", "verifier")).rejects.toThrow(message);
  });

  // One matching name is enough, as issued_to shows in the first row. No time left, a refused
  // request and an unreadable answer all give false, and none of them throws.
  it.each([
    [true, { issued_to: "kestrune", audience: "other", expires_in: 5 }, 200],
    [false, { audience: "other", expires_in: 5 }, 200],
    [false, { audience: "kestrune", expires_in: 0 }, 200],
    [false, { audience: "kestrune" }, 400],
    [false, "not JSON", 200],
  ])("finds a token valid: %s for %j", async (isValid, body, status) => {
    answerWith(body, status);
    expect(await provider.validateToken("token")).toBe(isValid);
  });
});
