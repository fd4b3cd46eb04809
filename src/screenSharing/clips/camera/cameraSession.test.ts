/*
 * Feeds the two permission handlers that `allowCamera` installs with a table of requests. The
 * first row is the accepted request as it stands, and the others change one property of it. A row
 * passes if the request handler and the check handler both give the expected answer, so the two
 * cannot drift apart unnoticed.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Session, WebContents } from "electron";
import { allowCamera, getCameraSession } from "./cameraSession.ts";

const URL = "zorbel-app://app/clip-camera.html?camera=Front";
const OTHER_PAGE = "zorbel-app://app/native-card.html";

type RequestHandler = NonNullable<Parameters<Session["setPermissionRequestHandler"]>[0]>;
type CheckHandler = NonNullable<Parameters<Session["setPermissionCheckHandler"]>[0]>;

test("only the bubble's own page gets the camera, and nothing else", () => {
  const session = getCameraSession();
  const { permissions } = session as unknown as {
    permissions: { request: RequestHandler; check: CheckHandler };
  };
  const createPage = (url: string) => ({ isDestroyed: () => false, getURL: () => url }) as WebContents;
  const page = createPage(URL);
  allowCamera(session, page);

  const camera = {
    contents: page,
    permission: "media",
    type: "video",
    isMainFrame: true,
    requestingUrl: URL,
  };
  // In the row with new `contents`, the other page has the same URL, so it is refused for its
  // identity and not for its address.
  const cases: [Partial<typeof camera>, boolean][] = [
    [{}, true],
    [{ type: "audio" }, false],
    [{ permission: "geolocation" }, false],
    [{ contents: createPage(URL) }, false],
    [{ isMainFrame: false }, false],
    [{ requestingUrl: OTHER_PAGE }, false],
  ];
  for (const [change, isAllowed] of cases) {
    // `type` is taken out because the handlers get it in different forms: a request has a list,
    // `mediaTypes`, and a check a single `mediaType`.
    const { contents, permission, type, ...details } = { ...camera, ...change };
    // Stays undefined if the handler does not respond, which then fails the rows that expect false
    // too.
    let isGranted: boolean | undefined;
    const answer = (granted: boolean) => {
      isGranted = granted;
    };
    permissions.request(contents, permission as "media", answer, { ...details, mediaTypes: [type] } as never);
    const isChecked = permissions.check(contents, permission as "media", "", {
      ...details,
      mediaType: type,
    } as never);
    assert.deepEqual([isGranted, isChecked], [isAllowed, isAllowed], JSON.stringify(change));
  }
});
