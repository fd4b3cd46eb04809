export const net = {
  fetch(_input: string | Request, _init?: RequestInit): Promise<Response> {
    throw new Error("net.fetch is not built yet");
  },
  isOnline(): boolean {
    return true;
  },
};
