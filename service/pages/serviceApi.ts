const API = "/api/v1/web/";

/** Sends a command to the service. Resolves to false if it was refused or did not arrive. */
export async function post(path: string, body: object): Promise<boolean> {
  const headers = { "content-type": "application/json" };
  const response = await fetch(API + path, { method: "POST", headers, body: JSON.stringify(body) }).catch(
    () => undefined,
  );
  return response?.ok === true;
}

/** Resolves to undefined if the service does not answer. */
export async function read<Data>(path: string): Promise<Data | undefined> {
  const response = await fetch(API + path).catch(() => undefined);
  return response?.ok ? (await response.json()).data : undefined;
}
