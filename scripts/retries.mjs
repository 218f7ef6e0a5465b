/** Names at the end of a run the tests that were tried again, and what went wrong before: rare faults show here first. */
export default class Retries {
  tried = []

  onTestCaseResult(test) {
    if (test.diagnostic()?.retryCount) this.tried.push(test)
  }

  onTestRunEnd() {
    for (const test of this.tried) {
      console.log(`TRIED AGAIN (${test.diagnostic().retryCount}x, then ${test.result().state}): ${test.module.relativeModuleId} > ${test.fullName}`)
      for (const { message } of test.result().errors ?? []) console.log(`  ${message.replaceAll('\n', '\n  ')}`)
    }
  }
}
