Pod::Spec.new do |s|
  s.name = 'MediaStorage'
  s.version = '1.0.0'
  s.summary = 'Keeps received files where people find them'
  s.license = 'UNLICENSED'
  s.author = 'Mivra'
  s.homepage = 'https://mivra.example'
  s.source = { git: '' }
  s.platforms = { ios: '16.4' }
  s.swift_version = '5.9'
  s.static_framework = true
  s.dependency 'ExpoModulesCore'
  s.source_files = '**/*.swift'
end
