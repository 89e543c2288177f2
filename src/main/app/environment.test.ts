/*
 * Checks which hosts are spared the proxy and when advice about one is given, by changing the
 * environment and Node's global agent, which both outlive a test unless put back.
 */
import { globalAgent } from "node:http";
import { expect, test, vi } from "vitest";
import { proxyAdvice, reachThisComputerDirectly } from "./environment.ts";

test.each([
  ["", "", "localhost,127.0.0.1"],
  ["intranet.example, .local", "example.org", "intranet.example,.local,example.org,localhost,127.0.0.1"],
  ["*", "", "*"],
])("beside %j and %j, this computer is reached without a proxy", (upper, lower, spared) => {
  vi.stubEnv("NO_PROXY", upper);
  vi.stubEnv("no_proxy", lower);
  reachThisComputerDirectly();
  expect([process.env.NO_PROXY, process.env.no_proxy]).toEqual([spared, spared]);
  // Also undoes what the function itself wrote: the values from before the stubs return.
  vi.unstubAllEnvs();
});

test("whoever is behind a proxy is told how to pass it, until Node follows it", () => {
  // A proxy named on the machine that runs the tests would otherwise bring the advice already.
  for (const name of ["HTTPS_PROXY", "https_proxy", "HTTP_PROXY", "http_proxy"]) vi.stubEnv(name, undefined);
  expect(proxyAdvice()).toBe("");
  vi.stubEnv("https_proxy", "http://proxy.example:3128");
  expect(proxyAdvice()).toMatch("proxy");
  vi.stubEnv("NODE_USE_ENV_PROXY", "1"); // an older Node doesn't know it, and any reads it at its start alone
  expect(proxyAdvice()).toMatch("proxy");
  const { options } = globalAgent as unknown as { options: { proxyEnv?: object } };
  const { proxyEnv } = options;
  // Any object will do: only undefined counts as not following.
  options.proxyEnv = process.env;
  expect(proxyAdvice()).toBe("");
  options.proxyEnv = proxyEnv;
  vi.unstubAllEnvs();
});
