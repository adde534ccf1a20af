import type { Server } from '../server/server.mjs'

/** The environment of a driven application that takes its updates from the stand-in server. */
export const updatesFrom = (server: Server) => ({
  SORVELA_UPDATES: server.origin,
  SORVELA_UPDATES_CERTIFICATES: server.certificates,
  SORVELA_UPDATES_MANIFEST_KEY: 'A6EHv/POEL4dcN0Y50vAmWfk1jCbpQ1fHdyGZBJVMbg=',
  SORVELA_UPDATES_PACKAGE_KEY:
    'dW50cnVzdGVkIGNvbW1lbnQ6IG1pbmlzaWduIHB1YmxpYyBrZXk6IDA4MDcwNjA1MDQwMzAyMDEKUldRQkFnTUVCUVlIQ0FPaEI3L3p6aEMrSFhEZEdPZEx3SmxuNU5Zd202VU5YeDNjaG1RU1ZURzQK',
})
