import { execFileSync } from 'node:child_process'

/** The editor's own page (see CONTRIBUTING.md), once for all files that test it. */
export default () => void execFileSync('npm', ['run', '--silent', 'editor', '--', '--logLevel', 'error'])
